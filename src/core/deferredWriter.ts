import { logTaggedError } from './log.ts';

const dirty = new Set<PersistScheduler>();

// The system may end an app in the background without notice.
if (typeof document !== 'undefined') {
  document.addEventListener('visibilitychange', () => {
    if (document.visibilityState === 'hidden') for (const scheduler of dirty) scheduler.writeAtOnce();
  });
}

/** Constant changes can postpone a write by at most this many delays. */
const maxDelays = 4;

/**
 * Debounces writes. They never overlap, and changes during a write cause another one right after it. The action must
 * write the data as it is at that moment, to a store that keeps writes in order. Call `flush` before dropping the
 * owner.
 */
export class PersistScheduler {
  readonly #tag: string;
  readonly #delay: number;
  readonly #action: () => Promise<void>;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #firstChange: number | undefined;
  #writing: Promise<void> | undefined;

  constructor(tag: string, delayMs: number, action: () => Promise<void>) {
    this.#tag = tag;
    this.#delay = delayMs;
    this.#action = action;
  }

  markDirtyAndDebounce(): void {
    const now = performance.now();
    this.#firstChange ??= now;
    const longest = this.#firstChange + maxDelays * this.#delay - now;
    dirty.add(this);
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => this.flushInBackground(), Math.min(this.#delay, longest));
  }

  /** Resolves when all changes are written, including those made meanwhile. Throws if a write fails. */
  async flush(): Promise<void> {
    clearTimeout(this.#timer);
    while (this.#writing) await this.#writing.catch(() => undefined);
    if (!dirty.has(this)) return;
    await this.#begin();
    await this.flush();
  }

  /** Doesn't throw: failures are logged, and the next flush retries. */
  flushInBackground(): void {
    this.flush().catch(() => undefined);
  }

  /** For a page that may be about to end: doesn't wait for an earlier write to finish. */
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
