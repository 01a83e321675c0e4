import type { ServerResponse } from 'node:http';
import { setImmediate as nextRound } from 'node:timers/promises';
import type { HttpBindings } from '@hono/node-server';
import type { Context, MiddlewareHandler } from 'hono';
import { addressOf } from './account/sender.ts';
import { Refusal } from './reply.ts';
import type { Sessions } from './sessions.ts';
import { minute } from './times.ts';

/** Of one sender at the same time. */
const maxRequests = 100;
/** Guests at one address are many people, so they count as several senders. */
const guestSenders = 4;
/** The app gives up after 10 to 15 seconds. */
const maxWaitMs = 10_000;
/** From a request's headers until its answer has been read. */
const maxDurationMs = minute;

const tooMany = () => new Refusal(429, '请求过于频繁，请稍后再试', 429);

/** A member, or some of the guests at one address. */
interface Sender {
  /** Includes requests that are still arriving, and those whose answer hasn't been read yet. */
  readonly requests: Set<ServerResponse>;
  /** Begins the next turns. */
  readonly waiting: (() => void)[];
  readyAt: number;
}

/**
 * SQLite and all requests share one thread, so people take turns on it: one turn in each round of the event loop. After
 * a turn, they rest for as long as it has taken.
 */
export class Turns {
  readonly #sessions: Sessions;
  readonly #senders = new Map<string, Sender>();
  #isTaken = false;
  #rest: NodeJS.Timeout | undefined;
  #lastRefusal: Promise<unknown> = Promise.resolve();

  constructor(sessions: Sessions) {
    this.#sessions = sessions;
  }

  /** Limits the requests of each sender, and closes those that aren't sent or read to the end. */
  readonly limit: MiddlewareHandler = async (context, next) => {
    const { incoming, outgoing } = (context.env ?? {}) as Partial<HttpBindings>;
    // Samples and benches send requests without a connection.
    if (!incoming || !outgoing) return next();
    const key = this.#keyOf(context);
    const sender = this.#senders.get(key) ?? { requests: new Set(), waiting: [], readyAt: 0 };
    if (sender.requests.size >= maxRequests) {
      // Even refusing thousands takes long, so only one is refused in each round.
      this.#lastRefusal = this.#lastRefusal.then(() => nextRound());
      await this.#lastRefusal;
      throw tooMany();
    }
    this.#senders.set(key, sender);
    sender.requests.add(outgoing);
    const { socket } = incoming;
    const timer = setTimeout(() => socket.destroy(), maxDurationMs);
    const leave = () => {
      clearTimeout(timer);
      sender.requests.delete(outgoing);
    };
    context.set('sender', sender);
    try {
      await next();
    } finally {
      if (context.res.headers.get('Content-Type') === 'text/event-stream') clearTimeout(timer);
      // If the client has left early, its request counts until here.
      if (socket.destroyed) leave();
      else outgoing.once('close', leave);
    }
  };

  /**
   * Resolves when it is the sender's turn, which lasts until the handler waits for something. After long work elsewhere,
   * handlers take another turn.
   */
  async take(context: Context): Promise<void> {
    const sender = context.get('sender') as Sender | undefined;
    if (!sender) return;
    const { outgoing } = context.env as HttpBindings;
    const since = performance.now();
    if (sender.waiting.length === 0) sender.readyAt = Math.max(sender.readyAt, since);
    await new Promise<void>((resolve) => {
      sender.waiting.push(resolve);
      if (!this.#isTaken) this.#startNext();
    });
    if (outgoing.destroyed || performance.now() - since > maxWaitMs) throw tooMany();
  }

  #startNext(): void {
    clearTimeout(this.#rest);
    const now = performance.now();
    let next: Sender | undefined;
    for (const [key, sender] of this.#senders) {
      if (sender.waiting.length > 0) {
        if (!next || sender.readyAt < next.readyAt) next = sender;
      } else if (sender.requests.size === 0 && sender.readyAt < now) this.#senders.delete(key);
    }
    if (!next) return;
    if (next.readyAt > now + 1) {
      this.#rest = setTimeout(() => this.#startNext(), next.readyAt - now);
      return;
    }
    const sender = next;
    this.#isTaken = true;
    let start = 0;
    setImmediate(() => {
      start = performance.now();
      sender.waiting.shift()!();
    });
    // Runs when the handler waits for something, but before new requests are read.
    setImmediate(() => {
      const end = performance.now();
      sender.readyAt = end + (end - start);
      this.#isTaken = false;
      this.#startNext();
    });
  }

  /** An expired token counts as a guest's. The endpoint decides whether to refuse it. */
  #keyOf(context: Context): string {
    try {
      const userId = this.#sessions.viewerId(context);
      if (userId !== undefined) return String(userId);
    } catch {}
    const device = context.req.header('X-Device-Id') ?? '0';
    return `${addressOf(context)} ${device.charCodeAt(device.length - 1) % guestSenders}`;
  }
}
