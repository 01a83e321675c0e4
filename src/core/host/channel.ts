import { withTimeout } from '../wait.ts';

/*
 * The app runs inside a mobile host, and the two talk over named channels. This folder declares all of them. To build a
 * host, you don't have to read anything else.
 *
 * Each file covers one subject: the types say which methods a channel has, and the line with `app.channel` names it.
 *
 *   type ClipboardMethods = { getChangeCount: () => number };
 *   const clipboard = app.channel<ClipboardMethods>('zenva.art/clipboard');
 *   const count = await clipboard.call('getChangeCount');
 *
 * The first type lists the methods of the host, the second one, if any, those of the app. A method takes one argument
 * or none. It fails with a `HostError`; its comment names the codes. `MISSING_HANDLER` means that a host lacks the
 * method. By default, calls time out after 30 seconds.
 *
 * Files are passed by absolute path. App and host share one file store, with the top folders `/documents`, `/support`,
 * `/cache` and `/temporary`.
 *
 * `engine/` is the drawing engine, `drawingPage.ts` the host's own page that people draw on. `host/` has a host for
 * browsers, as an example.
 */

type None = Record<never, never>;

export class HostError extends Error {
  readonly code: string;
  readonly details: unknown;

  constructor(code: string, message: string, details?: unknown) {
    super(message);
    this.name = 'HostError';
    this.code = code;
    this.details = details;
  }
}

/** These codes come from the channel itself, all others from the side that answers. */
export const missingHandler = 'MISSING_HANDLER';
export const noAnswer = 'NO_ANSWER';

const defaultTimeoutMs = 30_000;

export interface CallOptions {
  /** In milliseconds. `Infinity` for calls that last as long as the user works. */
  readonly timeout?: number;
}

export interface Channel<Calls, Answers> {
  readonly name: string;
  /** Rejects with a `HostError`. */
  readonly call: <M extends keyof Calls & string>(
    method: M,
    ...rest: Calls[M] extends (...args: infer A) => unknown
      ? A extends []
        ? [argument?: undefined, options?: CallOptions]
        : [argument: A[0], options?: CallOptions]
      : never
  ) => Promise<Calls[M] extends (argument: never) => infer R ? Awaited<R> : never>;
  /** Answers the other side's calls. Returns a function to stop. */
  answer(handlers: Partial<Answers>): () => void;
}

interface Peer {
  receive(channel: string, method: string, argument: unknown): Promise<unknown>;
}

export class ChannelEnd implements Peer {
  #peer: Peer | undefined;
  readonly #handlers = new Map<string, (argument: never) => unknown>();
  readonly #channelHandlers = new Map<string, (method: string, argument: unknown) => unknown>();

  connect(peer: Peer): void {
    this.#peer = peer;
  }

  channel<Calls extends object, Answers extends object = None>(name: string): Channel<Calls, Answers> {
    const handlerKey = (method: string) => `${name} ${method}`;
    const call = async (method: string, argument?: unknown, options: CallOptions = {}): Promise<unknown> => {
      if (!this.#peer) throw new HostError(missingHandler, `No host answers ${name}/${method}`);
      const answer = this.#peer.receive(name, method, argument);
      const { timeout = defaultTimeoutMs } = options;
      if (timeout === Infinity) return answer;
      const late = () => new HostError(noAnswer, `${name}/${method} has not answered for ${timeout} ms`);
      return withTimeout(answer, timeout, late);
    };
    return {
      name,
      call: call as Channel<Calls, Answers>['call'],
      answer: (handlers) => {
        const added = Object.entries(handlers) as [string, (argument: never) => unknown][];
        for (const [method, handler] of added) this.#handlers.set(handlerKey(method), handler);
        return () => {
          for (const [method, handler] of added) {
            if (this.#handlers.get(handlerKey(method)) === handler) this.#handlers.delete(handlerKey(method));
          }
        };
      },
    };
  }

  /** Answers the channel's methods that don't have a handler of their own. */
  answerAll(channel: string, handler: (method: string, argument: unknown) => unknown): void {
    this.#channelHandlers.set(channel, handler);
  }

  async receive(channel: string, method: string, argument: unknown): Promise<unknown> {
    const handler = this.#handlers.get(`${channel} ${method}`);
    const channelHandler = this.#channelHandlers.get(channel);
    if (!handler && channelHandler) return channelHandler(method, argument);
    if (!handler) throw new HostError(missingHandler, `Nobody answers ${channel}/${method}`);
    return handler(argument as never);
  }
}

/** The app's end. A host connects itself to it. */
export const app = new ChannelEnd();
