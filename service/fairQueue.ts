interface Line {
  /** Begin the waiting jobs, the oldest first. */
  readonly waiting: Set<() => void>;
  running: number;
  /** The number of the last job that has begun. */
  lastBegun: number;
}

/**
 * Runs a few heavy jobs at a time. The next one is always from the user whose last job began longest ago, so that one
 * user with many jobs doesn't hold up the others.
 */
export class FairQueue {
  readonly #maxRunning: number;
  readonly #maxOfUser: number;
  /** By user. Kept until the queue is empty, since `lastBegun` decides who is next. */
  readonly #lines = new Map<number, Line>();
  #running = 0;
  #begun = 0;

  /** With a limit for each user, somebody's slow jobs leave room for others. */
  constructor(maxRunning: number, maxOfUser = maxRunning) {
    this.#maxRunning = maxRunning;
    this.#maxOfUser = maxOfUser;
  }

  /** Resolves to what the job returns. */
  async run<T>(userId: number, job: () => Promise<T>): Promise<T> {
    const line = this.#lines.get(userId) ?? { waiting: new Set(), running: 0, lastBegun: 0 };
    this.#lines.set(userId, line);
    if (this.#hasRoomFor(line)) this.#markBegun(line);
    else await new Promise<void>((begin) => line.waiting.add(begin));
    try {
      return await job();
    } finally {
      line.running -= 1;
      this.#running -= 1;
      this.#startNext();
    }
  }

  #hasRoomFor({ running }: Line): boolean {
    return this.#running < this.#maxRunning && running < this.#maxOfUser;
  }

  #startNext(): void {
    let next: Line | undefined;
    for (const line of this.#lines.values()) {
      const isReady = line.waiting.size > 0 && this.#hasRoomFor(line);
      if (isReady && line.lastBegun < (next?.lastBegun ?? Infinity)) next = line;
    }
    if (next) {
      const [begin] = next.waiting;
      next.waiting.delete(begin!);
      this.#markBegun(next);
      begin!();
    } else if (this.#running === 0) this.#lines.clear();
  }

  #markBegun(line: Line): void {
    line.running += 1;
    this.#running += 1;
    line.lastBegun = this.#begun += 1;
  }
}
