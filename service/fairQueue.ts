/**
 * Runs a few heavy jobs at a time. The next one is always from the user whose last job began longest ago, so that one
 * user with many jobs doesn't hold up the others.
 */
export class FairQueue {
  readonly #maxRunning: number;
  readonly #maxOfUser: number;
  readonly #waiting: { readonly userId: number; readonly begin: () => void }[] = [];
  /** The users of the running jobs. */
  readonly #running: number[] = [];
  /** Users whose jobs have begun since the queue was last empty, the latest at the end. */
  readonly #served = new Set<number>();

  /** With a limit for each user, somebody's slow jobs leave room for others. */
  constructor(maxRunning: number, maxOfUser = maxRunning) {
    this.#maxRunning = maxRunning;
    this.#maxOfUser = maxOfUser;
  }

  /** Resolves to what the job returns. */
  async run<T>(userId: number, job: () => Promise<T>): Promise<T> {
    if (this.#hasRoomFor(userId)) this.#markBegun(userId);
    else await new Promise<void>((begin) => this.#waiting.push({ userId, begin }));
    try {
      return await job();
    } finally {
      this.#running.splice(this.#running.indexOf(userId), 1);
      this.#startNext();
    }
  }

  #hasRoomFor(userId: number): boolean {
    const own = this.#running.filter((one) => one === userId);
    return this.#running.length < this.#maxRunning && own.length < this.#maxOfUser;
  }

  #startNext(): void {
    const order = [...this.#served];
    const rank = ({ userId }: { readonly userId: number }) => order.indexOf(userId);
    const [next] = this.#waiting
      .filter(({ userId }) => this.#hasRoomFor(userId))
      .toSorted((one, other) => rank(one) - rank(other));
    if (next) {
      this.#waiting.splice(this.#waiting.indexOf(next), 1);
      this.#markBegun(next.userId);
      next.begin();
    } else if (this.#running.length === 0) this.#served.clear();
  }

  #markBegun(userId: number): void {
    this.#running.push(userId);
    this.#served.delete(userId);
    this.#served.add(userId);
  }
}
