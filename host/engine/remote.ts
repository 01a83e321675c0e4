import { HostError } from '../../src/core/host/channel.ts';
import type { EngineErrorCode } from '../../src/core/host/engine/errors.ts';

/*
 * Remote calls between the page and its workers. One side offers tools, which are objects with methods. The other side
 * calls them like local ones: `await tools.layers.copyLayer(3)`.
 */

type Answered<M> = M extends (...args: infer A) => infer R
  ? (...args: A) => Promise<Result<Awaited<R>>>
  : never;
type Result<R> = R extends Deferred<infer T> ? T : R;

export type Remote<Tools> = {
  readonly [T in keyof Tools]: { readonly [M in keyof Tools[T]]: Answered<Tools[T][M]> };
};

/** Tools that pass all calls to one function. */
export function toolsThrough<Tools>(call: RemoteTools<object>['call']): Remote<Tools> {
  const methodsOf = (tool: string) =>
    new Proxy(
      {},
      {
        get:
          (_, method: string) =>
          (...args: unknown[]) =>
            call(tool, method, args),
      },
    );
  return new Proxy({}, { get: (_, tool: string) => methodsOf(tool) }) as Remote<Tools>;
}

/** A result that needs more time, but doesn't block the next call. */
export class Deferred<T> {
  readonly finish: () => Promise<T>;

  constructor(finish: () => Promise<T>) {
    this.finish = finish;
  }
}

interface Call {
  /** Calls without an id get no answer, and don't wait for earlier ones. */
  readonly id?: number;
  readonly tool: string;
  readonly method: string;
  readonly args: readonly unknown[];
}

interface Answer {
  readonly id: number;
  readonly result?: unknown;
  readonly error?: { readonly code: string; readonly message: string; readonly details: unknown };
}

/** A worker, a worker's global scope or a `MessagePort`. */
export interface Port {
  postMessage(message: unknown, transfer: Transferable[]): void;
  addEventListener(type: 'message', listener: (event: MessageEvent) => void): void;
}

export class RemoteTools<Tools extends object> {
  readonly tools = toolsThrough<Tools>((...call) => this.call(...call));
  readonly #port: Port;
  readonly #waiting = new Map<number, { resolve(value: unknown): void; reject(error: unknown): void }>();
  #lastId = 0;
  #lost: HostError | undefined;
  readonly #givesPixels: boolean;

  /** `givesPixels` transfers pixels in arguments instead of copying them, so the caller can't use them any more. */
  constructor(port: Port, givesPixels = false) {
    this.#port = port;
    this.#givesPixels = givesPixels;
    port.addEventListener('message', ({ data }: MessageEvent<Answer | undefined>) => {
      const waiting = this.#waiting.get(data?.id ?? 0);
      if (!data || !waiting) return;
      this.#waiting.delete(data.id);
      const { error } = data;
      if (error) waiting.reject(new HostError(error.code, error.message, error.details));
      else waiting.resolve(data.result);
    });
  }

  /** For callers that only forward calls. */
  call(tool: string, method: string, args: readonly unknown[]): Promise<unknown> {
    return new Promise((resolve, reject) => {
      if (this.#lost) throw this.#lost;
      this.#lastId += 1;
      const message: Call = { id: this.#lastId, tool, method, args };
      this.#port.postMessage(message, transferables(args, this.#givesPixels));
      this.#waiting.set(this.#lastId, { resolve, reject });
    });
  }

  /** Doesn't wait for earlier calls, and gets no answer. */
  tell<T extends keyof Tools & string, M extends keyof Tools[T] & string>(
    tool: T,
    method: M,
    ...args: Tools[T][M] extends (...args: infer A) => unknown ? A : never
  ): void {
    if (this.#lost) return;
    this.#port.postMessage({ tool, method, args } satisfies Call, transferables(args, this.#givesPixels));
  }

  /** The other side has crashed, so all pending and future calls fail. */
  lose(error: HostError): void {
    this.#lost = error;
    for (const waiting of this.#waiting.values()) waiting.reject(error);
    this.#waiting.clear();
  }
}

/** A worker runs calls one after the other, whichever port they come from. */
let lastCall: Promise<unknown> = Promise.resolve();
let pendingCount = 0;

/** Resolves when all pending calls of this worker have finished. Undefined if there are none. */
export function pendingCalls(): Promise<unknown> | undefined {
  return pendingCount > 0 ? lastCall : undefined;
}

/** Answers calls in their order. */
export function offerTools(port: Port, tools: object): void {
  port.addEventListener('message', ({ data }: MessageEvent<Call | undefined>) => {
    if (typeof data?.tool !== 'string') return;
    const { id, tool, method, args } = data;
    const run = () =>
      (tools as Record<string, Record<string, (...args: unknown[]) => unknown>>)[tool]![method]!(...args);
    if (id === undefined) {
      run();
      return;
    }
    const reply = (answer: Omit<Answer, 'id'>) =>
      port.postMessage({ id, ...answer }, transferables([answer.result], true));
    const fail = (error: unknown) => reply({ error: describe(error) });
    pendingCount += 1;
    lastCall = lastCall
      .then(run)
      .then((result) => {
        if (result instanceof Deferred)
          result.finish().then((rest: unknown) => reply({ result: rest }), fail);
        else reply({ result });
      }, fail)
      .finally(() => (pendingCount -= 1));
  });
}

function describe(error: unknown): NonNullable<Answer['error']> {
  if (error instanceof HostError) return { code: error.code, message: error.message, details: error.details };
  const message = error instanceof Error ? error.message : String(error);
  return { code: codeOf(error, message), message, details: undefined };
}

function codeOf(error: unknown, message: string): EngineErrorCode {
  if (error instanceof RangeError && /alloc|array length/i.test(message)) return 'OUT_OF_MEMORY';
  return error instanceof DOMException && error.name === 'QuotaExceededError'
    ? 'STORAGE_FULL'
    : 'ENGINE_ERROR';
}

/** What to transfer instead of copying: objects that can't be copied and, if wanted, pixels. */
function transferables(values: readonly unknown[], withPixels: boolean): Transferable[] {
  const found = new Set<Transferable>();
  const look = (value: unknown, depth: number) => {
    if (value instanceof MessagePort || value instanceof OffscreenCanvas) found.add(value);
    else if (ArrayBuffer.isView(value)) {
      if (withPixels && value.buffer instanceof ArrayBuffer) found.add(value.buffer);
    } else if (typeof value === 'object' && value && depth < 3) {
      for (const part of Object.values(value)) look(part, depth + 1);
    }
  };
  for (const value of values) look(value, 0);
  return [...found];
}
