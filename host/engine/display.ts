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
import { shrinkPart, type Piece } from './warp.ts';

/** What the page gives to draw on. */
export interface Canvases {
  readonly picture: OffscreenCanvas;
  /** Lies above the other one. */
  readonly selection: OffscreenCanvas;
}

/** What there is to see. */
export interface Scene {
  readonly stack: Stack;
  /** The layer that most changes are expected on. */
  readonly activeId: number;
}

/** Keeps the picture up to date, and the screen with it, once a frame. */
export class Display {
  readonly viewport: Placement;
  /** When the pen was where the stroke has come to. */
  newestPoint = 0;
  readonly #scene: Scene;
  readonly #emit: (event: EngineEvent) => void;
  readonly #compositor: Compositor;
  /** Where the picture has yet to be put together, and then to be shown. */
  readonly #outdated: Region;
  readonly #unshown: Region;
  /** Where it has changed since the last frame of its film. */
  readonly #unfilmed: Region;
  #screen: Screen | undefined;
  #selectionScreen: SelectionScreen | undefined;
  #selection: Selection | undefined;
  #dimsRest = false;
  #frame = 0;
  #draw: (() => void) | undefined;
  #isMoved = false;
  #moving: MovingPicture | undefined;

  constructor(width: number, height: number, scene: Scene, emit: (event: EngineEvent) => void) {
    this.#scene = scene;
    this.#emit = emit;
    this.viewport = new Placement(width, height);
    this.#compositor = new Compositor(width, height);
    this.#outdated = new Region(this.#compositor.picture);
    this.#unshown = new Region(this.#compositor.picture);
    this.#unfilmed = new Region(this.#compositor.picture);
    this.#outdated.add(this.#compositor.picture.whole);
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

  /** With `dimsRest`, what isn't selected looks darker. */
  showSelection(selection: Selection | undefined, dimsRest = this.#dimsRest): void {
    this.#selection = selection;
    this.#dimsRest = dimsRest;
    this.#selectionScreen?.show(selection, dimsRest);
  }

  viewMoved(): void {
    this.#isMoved = true;
    this.#showSoon();
    const [a, b, c, d, e, f] = this.viewport.matrix;
    const { width: viewWidth, height: viewHeight, pixelRatio: pixelScale } = this.viewport.frame;
    const matrix = [a, d, 0, 0, b, e, 0, 0, 0, 0, 1, 0, c, f, 0, 1];
    this.#emit({ type: 'viewportMatrixChanged', data: { matrix, pixelScale, viewWidth, viewHeight } });
  }

  /** Pixels of a layer have changed. */
  repaint(surface: Surface, rect: Rect): void {
    const { stack, activeId } = this.#scene;
    if (stack.layers.find(({ id }) => id === activeId)?.surface !== surface)
      this.#compositor.forgetUnder(rect);
    this.outdate(rect);
  }

  /** The picture may look different there. */
  outdate(area: Rect): void {
    this.#outdated.add(area);
    this.#showSoon();
  }

  /** Shows layers on their way instead of the picture; to be called whenever they have moved. */
  showMoving(moving: MovingPicture | undefined): void {
    this.#moving = moving;
    this.#isMoved ||= !moving;
    this.#showSoon();
  }

  /** Has something drawn right before the next frame, so once a frame at most. */
  drawSoon(draw: () => void): void {
    this.#draw = draw;
    this.#showSoon();
  }

  /** The picture as it is now. */
  picture(): Surface {
    const { stack, activeId } = this.#scene;
    for (const part of this.#outdated.take()) {
      this.#compositor.compose(stack, activeId, part);
      this.#unshown.add(part);
      this.#unfilmed.add(part);
    }
    return this.#compositor.picture;
  }

  /** What has changed since the last call, halved so many times. */
  takeForFilm(level: number): Piece[] {
    const picture = this.picture();
    return this.#unfilmed.take().map((part) => shrinkPart(picture, part, level));
  }

  /** Whoever makes the film has lost it. */
  filmAll(): void {
    this.#unfilmed.add(this.#compositor.picture.whole);
  }

  /** To write to a canvas at other times makes the browser copy it whole. */
  #showSoon(): void {
    // A document is opened before there is a canvas: to put it together then would only hold that up.
    if (this.#screen) this.#frame ||= requestAnimationFrame(() => this.#show());
  }

  #show(): void {
    this.#draw?.();
    this.#draw = undefined;
    this.#frame = 0;
    if (this.#screen) this.#screen.isClear = this.#scene.stack.ground.isHidden;
    if (this.#moving) this.#screen?.showMoving(this.#moving);
    else {
      this.picture();
      const parts = this.#unshown.take();
      if (parts.length > 0) this.#screen?.show(parts);
      if (this.#isMoved) this.#screen?.showAll();
    }
    if (this.#isMoved) this.#selectionScreen?.draw();
    this.#isMoved = false;
    const drawnAt = performance.timeOrigin + performance.now();
    if (this.#screen) this.#emit({ type: 'presented', data: { drawnAt, newestPoint: this.newestPoint } });
  }

  /** The browser has thrown its canvases away. */
  renew(): void {
    this.#screen?.renew();
    this.viewMoved();
  }

  close(): void {
    if (this.#frame) cancelAnimationFrame(this.#frame);
    this.#selectionScreen?.stop();
  }
}
