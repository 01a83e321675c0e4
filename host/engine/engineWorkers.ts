import { engineError } from '../../src/core/host/engine/errors.ts';
import type { EngineEvent } from '../../src/core/drawing/engine.ts';
import { AppEventBus } from '../../src/core/events.ts';
import { databaseLost } from '../../src/core/storage.ts';
import { whenDead } from './alive.ts';
import type { PictureTools } from './pictures.ts';
import { RemoteTools, toolsThrough, type Port, type Remote } from './remote.ts';
import type { EngineTools } from './worker.ts';

/** These calls set a state, so a new worker needs the last one of each again. */
const stateCalls = new Set([
  'brush.choose',
  'brush.setColor',
  'playback.setFolder',
  'playback.setEnabled',
  'selection.setEnabled',
  'view.holdTaps',
  'view.setDrawingEnabled',
]);

interface Listener {
  event(event: EngineEvent): void;
  /** The engine's worker was restarted. It has the document, but no canvases yet. */
  restarted(): void;
}

/**
 * Manages the two workers: one draws, the other encodes pictures and keeps a copy of the document. If one crashes, for
 * example because it is out of memory, it is restarted and gets what it needs from the other one.
 */
export class EngineWorkers {
  /** If a worker crashes, its pending calls fail with `ENGINE_LOST`. */
  readonly tools = toolsThrough<EngineTools>((...call) => this.#call(...call));
  readonly #listener: Listener;
  readonly #lastStateCalls = new Map<string, readonly unknown[]>();
  #pictures: Worker;
  #pictureRemote: RemoteTools<PictureTools>;
  #engine: Worker;
  #remote: RemoteTools<EngineTools>;
  /** Resolves when a new worker has the document. Calls wait for that. */
  #restored: Promise<unknown> = Promise.resolve();
  #hasDocument = false;
  #isRestoring = false;

  constructor(listener: Listener) {
    this.#listener = listener;
    [this.#pictures, this.#pictureRemote] = this.#startPictures();
    [this.#engine, this.#remote] = this.#startEngine();
    AppEventBus.listen(databaseLost, () => this.#connect());
  }

  async #call(tool: string, method: string, args: readonly unknown[]): Promise<unknown> {
    this.#remember(tool, method, args);
    await this.#restored;
    if (tool === 'document' && (method === 'create' || method === 'close'))
      this.#hasDocument = method === 'create';
    return this.#remote.call(tool, method, args);
  }

  /** Doesn't wait for pending calls. */
  readonly tell: RemoteTools<EngineTools>['tell'] = (tool, method, ...args) => {
    this.#remember(tool, method, args);
    this.#remote.tell(tool, method, ...args);
  };

  #remember(tool: string, method: string, args: readonly unknown[]): void {
    const name = `${tool}.${method}`;
    if (stateCalls.has(name)) this.#lastStateCalls.set(name, args);
  }

  get pictures(): Remote<PictureTools> {
    return this.#pictureRemote.tools;
  }

  #startPictures(): [Worker, RemoteTools<PictureTools>] {
    const worker = new Worker(new URL('./pictures.ts', import.meta.url), {
      type: 'module',
      name: 'pictures',
    });
    const remote = new RemoteTools<PictureTools>(worker as Port);
    whenDead(worker, () => {
      [this.#pictures, this.#pictureRemote] = this.#startPictures();
      this.#connect();
      remote.lose(engineError('ENGINE_LOST', 'Pictures can not be read or written for a moment'));
    });
    return [worker, remote];
  }

  #startEngine(): [Worker, RemoteTools<EngineTools>] {
    const worker = new Worker(new URL('./worker.ts', import.meta.url), { type: 'module', name: 'engine' });
    const remote = new RemoteTools<EngineTools>(worker as Port);
    this.#engine = worker;
    this.#connect();
    worker.addEventListener('message', ({ data }: MessageEvent<{ readonly event?: EngineEvent }>) => {
      if (data.event) this.#listener.event(data.event);
    });
    whenDead(worker, () => {
      this.#listener.event({ type: 'renderInvalidated', data: {} });
      [this.#engine, this.#remote] = this.#startEngine();
      // If it crashed while restoring the document, that would happen again and again.
      this.#restored = this.#restore(this.#remote, !this.#isRestoring);
      remote.lose(engineError('ENGINE_LOST', 'The engine has stopped and is started again'));
    });
    return [worker, remote];
  }

  #connect(): void {
    const { port1, port2 } = new MessageChannel();
    this.#pictures.postMessage(port1, [port1]);
    this.#engine.postMessage(port2, [port2]);
  }

  async #restore(remote: RemoteTools<EngineTools>, withDocument: boolean): Promise<void> {
    this.#isRestoring = true;
    const isRestored = withDocument && (await remote.tools.document.restore().catch(() => false));
    if (remote !== this.#remote) return;
    this.#isRestoring = false;
    if (this.#hasDocument && !isRestored) {
      this.#hasDocument = false;
      this.#listener.event({ type: 'documentLost', data: {} });
    }
    for (const [name, args] of this.#lastStateCalls) {
      const [tool, method] = name.split('.') as [string, string];
      await remote.call(tool, method, args).catch(() => undefined);
    }
    this.#listener.restarted();
  }
}
