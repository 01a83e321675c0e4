import { CanvasView } from './canvasView.ts';
import { EngineWorkers } from './engineWorkers.ts';
import type { EngineEvent } from '../../src/core/drawing/engine.ts';
import { answersTo } from './messages/answers.ts';
import { AppLink, type MessageHandler } from './messages/appLink.ts';
import type { PictureTools } from './pictures.ts';
import type { Remote, RemoteTools } from './remote.ts';
import type { EngineTools } from './worker.ts';

export type { EngineTools } from './worker.ts';

/**
 * The drawing engine, with one document and one view at a time. Pages of the host call its tools directly; messages
 * from the app call the same tools.
 */
export class Engine {
  readonly tools: Remote<EngineTools>;
  readonly #workers: EngineWorkers;
  readonly #listeners = new Set<(event: EngineEvent) => void>();
  readonly #app: AppLink;
  #view: CanvasView | undefined;
  #detach: (() => void) | undefined;
  #lastViewId = 0;

  constructor() {
    this.#workers = new EngineWorkers({
      event: (event) => this.#tell(event),
      restarted: () => {
        this.#view?.restart();
        this.#app.viewRestarted();
      },
    });
    this.tools = this.#workers.tools;
    this.#app = new AppLink(this);
    this.call = answersTo(this.#app);
  }

  /** Reads, scales and writes pictures in the other worker. */
  get pictures(): Remote<PictureTools> {
    return this.#workers.pictures;
  }

  /** For urgent calls, which don't wait for earlier ones. */
  get tell(): RemoteTools<EngineTools>['tell'] {
    return this.#workers.tell;
  }

  get view(): CanvasView | undefined {
    return this.#view;
  }

  /** Returns a function to stop. */
  onEvent(listener: (event: EngineEvent) => void): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  #tell(event: EngineEvent): void {
    if (event.type === 'selectionChanged') this.#view?.showSelection(event.data.hasSelection);
    for (const listener of this.#listeners) listener(event);
  }

  /** Shows the document in the element, ready for drawing. Replaces the last view. */
  attach(
    element: HTMLElement,
    creationParams: { readonly canvasLayoutLeftReserveLogical?: number } = {},
  ): AttachedView {
    this.#detach?.();
    this.#lastViewId += 1;
    const id = this.#lastViewId;
    const view = new CanvasView(element, creationParams.canvasLayoutLeftReserveLogical ?? 0, this.#workers, {
      hovered: (hover) => this.#app.penHovered(hover),
      resized: () => this.#app.surfaceChanged(),
    });
    this.#view = view;
    this.#app.viewAttached(id);
    const detach = () => {
      if (this.#view !== view) return;
      view.detach();
      this.#view = undefined;
      this.#app.viewDetached();
    };
    this.#detach = detach;
    return { id, detach };
  }

  /** Answers messages from the app. */
  readonly call: ReturnType<typeof answersTo>;

  /** Listens to the engine's messages to the app on a channel. */
  listen(channel: string, handler: MessageHandler): void {
    this.#app.listen(channel, handler);
  }
}

export interface AttachedView {
  readonly id: number;
  detach(): void;
}
