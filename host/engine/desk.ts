import { Compositor } from '../../src/core/pixels/compositor.ts';
import { changedArea, Drawing, type Change } from './drawing.ts';
import { layerEvents, type EngineEvent } from './events.ts';
import type { Rect } from '../../src/core/pixels/geometry.ts';
import type { PictureTools } from './pictures.ts';
import type { RemoteTools } from './remote.ts';
import { SafeCopy } from './safeCopy.ts';
import { Screen } from './screen.ts';
import { SelectionScreen } from './selectionScreen.ts';
import type { Selection } from './selection.ts';
import type { Layer } from '../../src/core/pixels/stack.ts';
import { Region, type Surface } from '../../src/core/pixels/surface.ts';
import { Viewport, type Frame } from './viewport.ts';

export interface Surroundings {
  readonly pictures: RemoteTools<PictureTools>;
  readonly emit: (event: EngineEvent) => void;
  /** Is told when something was painted. */
  readonly capture?: ((desk: Desk) => void) | undefined;
}

/** What the page gives to draw on. */
export interface Canvases {
  readonly picture: OffscreenCanvas;
  /** Lies above the other one. */
  readonly selection: OffscreenCanvas;
}

/** An open document with all that belongs to working on it. Every tool changes it through here. */
export class Desk {
  readonly drawing: Drawing;
  readonly viewport: Viewport;
  readonly emit: Surroundings['emit'];
  activeId = 0;
  lastId = 0;
  /** When the pen was where the stroke has come to. */
  newestPoint = 0;
  /** Stored layers are still put in place, so nobody can draw. */
  isOpening = true;
  heedsSelection = true;
  #selection: Selection | undefined;
  #dimsRest = false;
  readonly #compositor: Compositor;
  #screen: Screen | undefined;
  #selectionScreen: SelectionScreen | undefined;
  /** Where the picture has yet to be put together, and then to be shown. */
  readonly #outdated: Region;
  readonly #unshown: Region;
  #frame = 0;
  #isMoved = false;
  readonly #surroundings: Surroundings;
  readonly #copy: SafeCopy;

  constructor(width: number, height: number, surroundings: Surroundings) {
    this.#surroundings = surroundings;
    this.#copy = new SafeCopy(surroundings);
    this.emit = surroundings.emit;
    this.drawing = new Drawing(width, height);
    this.viewport = new Viewport(width, height);
    this.#compositor = new Compositor(width, height);
    this.#outdated = new Region(this.#compositor.picture);
    this.#unshown = new Region(this.#compositor.picture);
    this.#outdated.add(this.#compositor.picture.whole);
  }

  get width(): number {
    return this.drawing.width;
  }

  get height(): number {
    return this.drawing.height;
  }

  /** The layer that is drawn on. */
  get active(): Layer {
    return this.drawing.layer(this.activeId);
  }

  get selection(): Selection | undefined {
    return this.#selection;
  }

  set selection(selection: Selection | undefined) {
    this.#selection = selection;
    this.#selectionScreen?.show(selection, this.#dimsRest);
  }

  /** Whether what isn't selected looks darker. */
  set dimsRest(dimsRest: boolean) {
    this.#dimsRest = dimsRest;
    this.#selectionScreen?.show(this.#selection, dimsRest);
  }

  /** What strokes and fills are kept to. */
  get selectionInForce(): Selection | undefined {
    return this.heedsSelection ? this.selection : undefined;
  }

  has(x: number, y: number): boolean {
    return x >= 0 && y >= 0 && x < this.width && y < this.height;
  }

  newId(): number {
    this.lastId += 1;
    return this.lastId;
  }

  showOn(canvases: Canvases | undefined, frame: Frame): void {
    this.viewport.frame = frame;
    if (this.#screen?.canvas !== canvases?.picture) {
      this.#selectionScreen?.stop();
      this.#screen = canvases && new Screen(canvases.picture, this.picture(), this.viewport);
      this.#selectionScreen = canvases && new SelectionScreen(canvases.selection, this.viewport);
      this.#selectionScreen?.show(this.#selection, this.#dimsRest);
    }
    this.viewMoved();
  }

  viewMoved(): void {
    this.#isMoved = true;
    this.#frame ||= requestAnimationFrame(() => this.#show());
    const { matrix, frame } = this.viewport;
    const [a, b, c, d, e, f] = matrix;
    const { width: viewWidth, height: viewHeight, pixelRatio: pixelScale } = frame;
    const columns = [a, d, 0, 0, b, e, 0, 0, 0, 0, 1, 0, c, f, 0, 1];
    this.emit({
      type: 'viewportMatrixChanged',
      data: { matrix: columns, pixelScale, viewWidth, viewHeight },
    });
  }

  /** Shows a change, tells of it and keeps a copy. `tellsPixels` is off where another event says what was painted. */
  readonly commit = (change: Change | undefined, tellsPixels = true): void => {
    if (!change) return;
    const { before, after, painted } = change;
    const area = changedArea(change);
    if (area) this.outdate(area);
    for (const { surface, rect } of painted) this.repaint(surface, rect);
    this.#copy.update(this.drawing, this.activeId, painted);
    for (const event of layerEvents(before, after)) this.emit(event);
    if (!after.layers.some(({ id }) => id === this.activeId)) this.#activateNeighbour(change);
    const surfaces = new Set(tellsPixels ? painted.map(({ surface }) => surface) : []);
    for (const { id, surface } of after.layers) {
      if (surfaces.has(surface)) this.emit({ type: 'layerImageReady', data: { layerId: id } });
    }
    if (painted.length > 0 && !this.isOpening) this.#surroundings.capture?.(this);
    const { undoSize, redoSize } = this.drawing;
    this.emit({ type: 'undoRedoChanged', data: { undoSize, redoSize } });
  };

  select(layerId: number): void {
    this.activeId = this.drawing.layer(layerId).id;
    this.#copy.update(this.drawing, this.activeId);
    this.emit({ type: 'layerSelected', data: { layerId } });
  }

  /** The layer in work is gone: the one that was below it takes its place. */
  #activateNeighbour({ before, after }: Change): void {
    const index = before.layers.findIndex(({ id }) => id === this.activeId);
    const next = after.layers[Math.max(0, Math.min(index - 1, after.layers.length - 1))];
    this.activeId = next?.id ?? 0;
    if (next) this.emit({ type: 'layerSelected', data: { layerId: next.id } });
  }

  /** Pixels of a layer have changed. */
  repaint(surface: Surface, rect: Rect): void {
    const active = this.drawing.stack.layers.find(({ id }) => id === this.activeId);
    if (active?.surface !== surface) this.#compositor.forgetUnder(rect);
    this.outdate(rect);
  }

  outdate(area: Rect): void {
    this.#outdated.add(area);
    this.#frame ||= requestAnimationFrame(() => this.#show());
  }

  /** The picture as it is now. */
  picture(): Surface {
    const { picture } = this.#compositor;
    for (const part of this.#outdated.take()) {
      this.#compositor.compose(this.drawing.stack, this.activeId, part);
      this.#unshown.add(part);
    }
    return picture;
  }

  /** Once a frame: to write to a canvas at other times makes the browser copy it whole. */
  #show(): void {
    this.#frame = 0;
    this.picture();
    const parts = this.#unshown.take();
    if (parts.length > 0) this.#screen?.show(parts);
    if (this.#isMoved) {
      this.#screen?.showAll();
      this.#selectionScreen?.draw();
    }
    if (this.#screen && (parts.length > 0 || this.#isMoved)) {
      const drawnAt = performance.timeOrigin + performance.now();
      this.emit({ type: 'presented', data: { drawnAt, newestPoint: this.newestPoint } });
    }
    this.#isMoved = false;
  }

  /** The browser has thrown its canvases away. */
  renewScreen(): void {
    this.#screen?.renew();
    this.viewMoved();
  }

  /** Nobody has a copy of the document any more. */
  copyAll(): void {
    this.#copy.lose();
    this.#copy.update(this.drawing, this.activeId);
  }

  close(): void {
    if (this.#frame) cancelAnimationFrame(this.#frame);
    this.#selectionScreen?.stop();
    this.#copy.remove();
  }
}
