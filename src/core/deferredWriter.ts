import { logTaggedError } from './log.ts';

/** Those with something to write. */
const dirty = new Set<PersistScheduler>();

// An app in the background may end without a word.
if (typeof document !== 'undefined') {
  document.addEventListener('visibilitychange', () => {
    if (document.visibilityState === 'hidden') for (const scheduler of dirty) scheduler.writeAtOnce();
  });
}

/** Changes that follow each other without a pause put a write off by so many delays, and no longer. */
const mostDelays = 4;

/**
 * Writes what an owner has changed: some time after the last change, never twice at once, and again right away
 * when more has changed meanwhile. The action writes the data as it then is, to a store that keeps the order of its
 * writes. An owner that goes calls `flush`.
 */
export class PersistScheduler {
  readonly #tag: string;
  readonly #delay: number;
  readonly #action: () => Promise<void>;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #firstChange: number | undefined;
  #writing: Promise<void> | undefined;

  /** The delay is in milliseconds. */
  constructor(tag: string, delay: number, action: () => Promise<void>) {
    this.#tag = tag;
    this.#delay = delay;
    this.#action = action;
  }

  markDirtyAndDebounce(): void {
    const now = performance.now();
    this.#firstChange ??= now;
    const longest = this.#firstChange + mostDelays * this.#delay - now;
    dirty.add(this);
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => this.flushUnheard(), Math.min(this.#delay, longest));
  }

  /** Settles when all that was marked before and meanwhile is written; throws when a write fails. */
  async flush(): Promise<void> {
    clearTimeout(this.#timer);
    while (this.#writing) await this.#writing.catch(() => undefined);
    if (!dirty.has(this)) return;
    await this.#begin();
    await this.flush();
  }

  /** For moments at which nobody waits: a failure is in the log, and the data stays marked. */
  flushUnheard(): void {
    this.flush().catch(() => undefined);
  }

  /** For a page that may end with this: its last words can't wait until earlier ones are written. */
  writeAtOnce(): void {
    this.#begin().catch(() => undefined);
  }

  #begin(): Promise<void> {
    const writing = this.#write().finally(() => {
      if (this.#writing === writing) this.#writing = undefined;
    });
    this.#writing = writing;
    return writing;
  }

  async #write(): Promise<void> {
    dirty.delete(this);
    this.#firstChange = undefined;
    try {
      await this.#action();
    } catch (error) {
      dirty.add(this);
      logTaggedError('延迟落盘', 'flush', `落盘失败 tag=${this.#tag}`, error);
      throw error;
    }
  }
}
