import { Compositor } from '../../src/core/pixels/compositor.ts';
import type { Rect } from '../../src/core/pixels/geometry.ts';
import type { Stack } from '../../src/core/pixels/stack.ts';
import { Region, type Surface } from '../../src/core/pixels/surface.ts';
import type { EngineEvent } from '../../src/core/drawing/engine.ts';
import type { MovingPicture } from './moving.ts';
import { Screen } from './screen.ts';
import type { Selection } from './selection.ts';
import { SelectionScreen } from './selectionScreen.ts';
import { Placement, type Frame } from '../../src/core/drawing/placement.ts';
import { shrinkPart, type Piece } from './shrink.ts';

export interface Canvases {
  readonly picture: OffscreenCanvas;
  /** On top of the picture. */
  readonly selection: OffscreenCanvas;
}

export interface Scene {
  readonly stack: Stack;
  /** The layer that is likely to change most. */
  readonly activeId: number;
  /** False while layers are loading. Until then, the app shows a preview, and the engine only new paint above it. */
  readonly isWhole: boolean;
}

/** How long the engine blends layers between two points of the pen, while a canvas opens. */
const portionMs = 25;

/** Updates the picture when it is needed, and the screen once per frame. Only strokes are shown at once. */
export class Display {
  readonly viewport: Placement;
  /** The time of the newest point that was drawn, for measurements. */
  newestPoint = 0;
  readonly #scene: Scene;
  readonly #emit: (event: EngineEvent) => void;
  readonly #compositor: Compositor;
  /** Parts that have yet to be blended. */
  readonly #outdated: Region;
  /** Tiles that have never been blended. */
  #unseen: Rect[];
  readonly #unshown: Region;
  /** Parts that have changed since the last frame of the film. */
  readonly #unfilmed: Region;
  #screen: Screen | undefined;
  #selectionScreen: SelectionScreen | undefined;
  #selection: Selection | undefined;
  #dimsRest = false;
  #frame = 0;
  #draw: (() => void) | undefined;
  #drawTimer: ReturnType<typeof setTimeout> | undefined;
  #openTimer: ReturnType<typeof setTimeout> | undefined;
  #isDrawing = false;
  /** Everything must be drawn again, such as after a movement. */
  #isStale = false;
  #moving: MovingPicture | undefined;

  constructor(width: number, height: number, scene: Scene, emit: (event: EngineEvent) => void) {
    this.#scene = scene;
    this.#emit = emit;
    this.viewport = new Placement(width, height);
    this.#compositor = new Compositor(width, height);
    this.#outdated = new Region(this.#compositor.picture);
    this.#unshown = new Region(this.#compositor.picture);
    this.#unfilmed = new Region(this.#compositor.picture);
    this.#unseen = tilesOf(this.#compositor.picture);
  }

  showOn(canvases: Canvases | undefined, frame: Frame): void {
    this.viewport.frame = frame;
    if (this.#screen?.canvas !== canvases?.picture) {
      this.#selectionScreen?.stop();
      this.#screen = canvases && new Screen(canvases.picture, this.picture(), this.viewport);
      this.#selectionScreen = canvases && new SelectionScreen(canvases.selection, this.viewport);
      this.showSelection(this.#selection);
    }
    this.viewMoved();
  }

  /** `dimsRest` darkens everything outside the selection. */
  showSelection(selection: Selection | undefined, dimsRest = this.#dimsRest): void {
    this.#selection = selection;
    this.#dimsRest = dimsRest;
    this.#selectionScreen?.show(selection, dimsRest);
  }

  viewMoved(): void {
    this.#isStale = true;
    this.showSoon();
    const [a, b, c, d, e, f] = this.viewport.matrix;
    const { width: viewWidth, height: viewHeight, pixelRatio: pixelScale } = this.viewport.frame;
    const matrix = [a, d, 0, 0, b, e, 0, 0, 0, 0, 1, 0, c, f, 0, 1];
    this.#emit({ type: 'viewportMatrixChanged', data: { matrix, pixelScale, viewWidth, viewHeight } });
  }

  /** Marks a part for blending. */
  outdate(area: Rect): void {
    this.#outdated.add(area);
    this.showSoon();
  }

  /** Shows a transform instead of the picture. Call this after every move. */
  showMoving(moving: MovingPicture | undefined): void {
    this.#moving = moving;
    this.#isStale ||= !moving;
    this.showSoon();
  }

  /**
   * Draws once all points received so far are processed. That is usually before the next frame begins, and then the
   * browser waits for the canvas. It wouldn't wait for a worker's animation frame, so a stroke drawn there could be
   * late.
   */
  drawSoon(draw: () => void): void {
    if (!this.#screen) return;
    this.#draw = draw;
    this.#drawTimer ??= setTimeout(() => this.#drawNow());
  }

  #drawNow(): void {
    this.#drawTimer = undefined;
    this.#isDrawing = true;
    try {
      this.#draw?.();
    } finally {
      this.#isDrawing = false;
      this.#draw = undefined;
    }
    if (this.#moving) {
      this.showSoon();
      return;
    }
    // A pending frame may be late: while a canvas opens, by more than a second.
    if (this.#isStale) {
      this.#show();
      return;
    }
    this.#blendOutdated();
    const parts = this.#unshown.take();
    if (parts.length === 0) return;
    this.#screen?.showAtOnce(parts);
    this.#tellPresented();
  }

  /** The current picture. */
  picture(): Surface {
    this.#blendOutdated();
    if (this.#scene.isWhole) this.#blendUnseen(Infinity);
    return this.#compositor.picture;
  }

  #blendOutdated(): void {
    const { stack, isWhole } = this.#scene;
    if (!isWhole) return;
    if (this.#screen) this.#screen.isClear = stack.background.isHidden;
    for (const part of this.#outdated.take()) {
      this.#blend(part);
      this.#unshown.add(part);
    }
  }

  /** Call this when all layers are there. Blends them in small portions, so that the pen needn't wait. */
  open(onEnd: () => void): void {
    clearTimeout(this.#openTimer);
    this.#outdated.take();
    // After a crash while a canvas opened, the empty document was already blended.
    this.#unseen = tilesOf(this.#compositor.picture);
    const goOn = () => {
      this.#blendUnseen(performance.now() + portionMs);
      if (this.hasOpened) onEnd();
      else this.#openTimer = setTimeout(goOn);
    };
    goOn();
  }

  /** Whether everything has been blended at least once. */
  get hasOpened(): boolean {
    return this.#unseen.length === 0;
  }

  #blendUnseen(end: number): void {
    if (this.hasOpened) return;
    while (this.#unseen.length > 0 && performance.now() < end) this.#blend(this.#unseen.pop()!);
    // All at once: the browser copies the whole canvas for each update.
    if (!this.hasOpened) return;
    this.#unshown.add(this.#compositor.picture.whole);
    this.#isStale = true;
    this.showSoon();
  }

  #blend(part: Rect): void {
    const { stack, activeId } = this.#scene;
    this.#compositor.compose(stack, activeId, part);
    this.#unfilmed.add(part);
  }

  /** Shows paint that was added to the picture before all layers are there. */
  showPaint(part: Rect): void {
    this.#compositor.picture.touch(part);
    this.#unshown.add(part);
    this.showSoon();
  }

  /** Returns the parts that have changed since the last call, with their size halved `level` times. */
  takeForFilm(level: number): Piece[] {
    const picture = this.picture();
    return this.#unfilmed.take().map((part) => shrinkPart(picture, part, level));
  }

  /** The next `takeForFilm` returns the whole picture. */
  filmAll(): void {
    this.#unfilmed.add(this.#compositor.picture.whole);
  }

  /** Shows all changes in an animation frame: at other times, the browser would copy the whole canvas. */
  showSoon(): void {
    if (this.#screen && !this.#isDrawing) this.#frame ||= requestAnimationFrame(() => this.#show());
  }

  #show(): void {
    cancelAnimationFrame(this.#frame);
    this.#frame = 0;
    if (this.#moving) this.#screen?.showMoving(this.#moving);
    else {
      this.#blendOutdated();
      const parts = this.#unshown.take();
      if (parts.length > 0) this.#screen?.show(parts);
      if (this.#isStale) this.#screen?.showAll();
    }
    if (this.#isStale) this.#selectionScreen?.draw();
    this.#isStale = false;
    if (this.#screen) this.#tellPresented();
  }

  #tellPresented(): void {
    if (!this.hasOpened) return;
    const drawnAt = performance.timeOrigin + performance.now();
    this.#emit({ type: 'presented', data: { drawnAt, newestPoint: this.newestPoint } });
  }

  /** Frees memory while nobody draws. */
  rest(): void {
    this.#compositor.rest();
  }

  /** Call this if the browser may have cleared its canvases. */
  renew(): void {
    this.#screen?.renew();
    this.#moving?.renew();
    this.viewMoved();
  }

  close(): void {
    if (this.#frame) cancelAnimationFrame(this.#frame);
    clearTimeout(this.#drawTimer);
    clearTimeout(this.#openTimer);
    this.#selectionScreen?.stop();
    this.#screen = undefined;
  }
}

function tilesOf(surface: Surface): Rect[] {
  return Array.from({ length: surface.tileCount }, (_, tile) => surface.tileRect(tile));
}
