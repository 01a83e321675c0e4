/**
 * Runs a few heavy jobs at a time. The next one is always from the user whose last job began longest ago, so that one
 * user with many jobs doesn't hold up the others.
 */
export class FairQueue {
  readonly #waiting: { readonly userId: number; readonly begin: () => void }[] = [];
  /** Users whose jobs have begun since the queue was last empty, the latest at the end. */
  readonly #served = new Set<number>();
  #free: number;

  constructor(maxRunning: number) {
    this.#free = maxRunning;
  }

  /** Resolves to what the job returns. */
  async run<T>(userId: number, job: () => Promise<T>): Promise<T> {
    if (this.#free > 0) {
      this.#free -= 1;
      this.#markServed(userId);
    } else await new Promise<void>((begin) => this.#waiting.push({ userId, begin }));
    try {
      return await job();
    } finally {
      this.#startNext();
    }
  }

  #startNext(): void {
    const order = [...this.#served];
    const rank = ({ userId }: { readonly userId: number }) => order.indexOf(userId);
    const [next] = this.#waiting.toSorted((one, other) => rank(one) - rank(other));
    if (next) {
      this.#waiting.splice(this.#waiting.indexOf(next), 1);
      this.#markServed(next.userId);
      next.begin();
    } else {
      this.#free += 1;
      this.#served.clear();
    }
  }

  #markServed(userId: number): void {
    this.#served.delete(userId);
    this.#served.add(userId);
  }
}
