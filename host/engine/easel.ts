import type { Stack } from '../../src/core/pixels/stack.ts';
import type { Surface } from '../../src/core/pixels/surface.ts';
import { Display } from './display.ts';
import { changedArea, Artwork, type Change } from './artwork.ts';
import { layerEvents } from './events.ts';
import type { EngineEvent } from '../../src/core/drawing/engine.ts';
import type { PictureTools, StoredPicture } from './pictures.ts';
import type { RemoteTools } from './remote.ts';
import { isPictureLost, SafeCopy } from './safeCopy.ts';
import type { Selection } from './selection.ts';

export interface Surroundings {
  readonly pictures: RemoteTools<PictureTools>;
  readonly emit: (event: EngineEvent) => void;
  /** Is told when the picture looks different; of a value that moves, once it has come to rest. */
  readonly capture?: ((easel: Easel) => void) | undefined;
}

/** An open document with all that belongs to working on it. Every tool changes it through here. */
export class Easel {
  readonly artwork: Artwork;
  readonly display: Display;
  readonly emit: Surroundings['emit'];
  lastId = 0;
  /** Stored layers are still put in place, so nobody can draw. */
  isOpening = true;
  heedsSelection = true;
  #selection: Selection | undefined;
  #isUnfilmed = false;
  readonly #surroundings: Surroundings;
  readonly #copy: SafeCopy;

  constructor(width: number, height: number, surroundings: Surroundings) {
    this.#surroundings = surroundings;
    this.#copy = new SafeCopy(surroundings);
    this.emit = surroundings.emit;
    this.artwork = new Artwork(width, height);
    this.display = new Display(width, height, this, this.emit);
  }

  get width(): number {
    return this.artwork.width;
  }

  get height(): number {
    return this.artwork.height;
  }

  /** The layer that is drawn on. */
  get activeId(): number {
    return this.artwork.activeId;
  }

  get stack(): Stack {
    return this.artwork.stack;
  }

  get selection(): Selection | undefined {
    return this.#selection;
  }

  set selection(selection: Selection | undefined) {
    this.#selection = selection;
    this.display.showSelection(selection);
  }

  /** What strokes and fills are kept to. */
  get selectionInForce(): Selection | undefined {
    return this.heedsSelection ? this.#selection : undefined;
  }

  has(x: number, y: number): boolean {
    return x >= 0 && y >= 0 && x < this.width && y < this.height;
  }

  newId(): number {
    this.lastId += 1;
    return this.lastId;
  }

  /** Shows a change, tells of it and keeps a copy. `tellsPixels` is off where another event says what was painted. */
  readonly commit = (change: Change | undefined, tellsPixels = true): void => {
    if (!change) return;
    const { before, after, painted } = change;
    const area = changedArea(change);
    if (area) this.display.outdate(area);
    for (const { surface, rect } of painted) this.display.repaint(surface, rect);
    this.#copy.update(this.artwork, this.activeId, painted);
    for (const event of layerEvents(before, after)) this.emit(event);
    const isThere = (layerId: number) => after.layers.some(({ id }) => id === layerId);
    if (change.activeId !== undefined && isThere(change.activeId)) this.select(change.activeId);
    else if (!isThere(this.activeId)) this.#activateNeighbour(change);
    const surfaces = new Set(tellsPixels ? painted.map(({ surface }) => surface) : []);
    for (const { id, surface } of after.layers) {
      if (surfaces.has(surface)) this.emit({ type: 'layerImageReady', data: { layerId: id } });
    }
    this.#isUnfilmed ||= area !== undefined && !this.isOpening;
    if (this.#isUnfilmed && !this.artwork.isMoving) {
      this.#isUnfilmed = false;
      this.#surroundings.capture?.(this);
    }
    const { undoSize, redoSize } = this.artwork;
    this.emit({ type: 'undoRedoChanged', data: { undoSize, redoSize } });
  };

  select(layerId: number): void {
    this.artwork.activeId = this.artwork.layer(layerId).id;
    this.#copy.update(this.artwork, this.activeId);
    this.emit({ type: 'layerSelected', data: { layerId } });
  }

  /** The layer in work is gone: the one that was below it takes its place. */
  #activateNeighbour({ before, after }: Change): void {
    const index = before.layers.findIndex(({ id }) => id === this.activeId);
    const next = after.layers[Math.max(0, Math.min(index - 1, after.layers.length - 1))];
    if (next) this.select(next.id);
    else this.artwork.activeId = 0;
  }

  /** For a surface that is about to come with its picture, see `SafeCopy`. */
  knowPicture(surface: Surface, picture: StoredPicture): void {
    this.#copy.know(surface, picture);
  }

  /** Asks for something of the copy; again with all pixels copied, where a file of it can't be read any more. */
  async askCopy<T>(ask: (copy: RemoteTools<PictureTools>['tools']['copy']) => Promise<T>): Promise<T> {
    const { copy } = this.#surroundings.pictures.tools;
    try {
      return await ask(copy);
    } catch (error) {
      if (!isPictureLost(error)) throw error;
      this.copyAll();
      return ask(copy);
    }
  }

  /** Nobody has a copy of the document any more. */
  copyAll(): void {
    this.#copy.renew(this.artwork, this.activeId);
  }

  close(): void {
    this.display.close();
    this.#copy.close();
  }
}
