/**
 * Lets a few at a time do what keeps the machine busy. People take turns, so who asks for much keeps nobody else waiting.
 */
export class Turns {
  readonly #waiting: { readonly personId: number; readonly begin: () => void }[] = [];
  /** Who has had a turn since somebody had to wait, in this order. */
  readonly #served = new Set<number>();
  #free: number;

  constructor(places: number) {
    this.#free = places;
  }

  async take<T>(personId: number, action: () => Promise<T>): Promise<T> {
    if (this.#free > 0) {
      this.#free -= 1;
      this.#serve(personId);
    } else await new Promise<void>((begin) => this.#waiting.push({ personId, begin }));
    try {
      return await action();
    } finally {
      this.#passOn();
    }
  }

  #passOn(): void {
    const order = [...this.#served];
    const turnOf = ({ personId }: { readonly personId: number }) => order.indexOf(personId);
    const [next] = this.#waiting.toSorted((one, other) => turnOf(one) - turnOf(other));
    if (next) {
      this.#waiting.splice(this.#waiting.indexOf(next), 1);
      this.#serve(next.personId);
      next.begin();
    } else {
      this.#free += 1;
      this.#served.clear();
    }
  }

  #serve(personId: number): void {
    this.#served.delete(personId);
    this.#served.add(personId);
  }
}
