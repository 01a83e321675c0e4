import type { Pixels, Point } from '../../src/core/pixels/geometry.ts';
import type { Desk } from './desk.ts';
import type { Canvases } from './display.ts';
import type { PenPoint } from './brush/stroke.ts';
import { Pointers, type Gestures, type PointerInput, type Sample } from '../../src/canvas/desk/pointers.ts';
import { callsUnderWay } from './remote.ts';
import type { Studio } from './studio.ts';
import type { Frame, View } from '../../src/canvas/desk/placement.ts';

const taps = { 1: 'canvasTapped', 2: 'twoFingerTap', 3: 'threeFingerTap' } as const;

/** The view that people see and touch the document through. All places are in its logical pixels. */
export class ViewTool {
  readonly #studio: Studio;
  readonly #pointers: Pointers;
  /** Pointers that wait for what was asked for before they came down. */
  #held: PointerInput[] | undefined;

  constructor(studio: Studio) {
    this.#studio = studio;
    this.#pointers = new Pointers(this.#gestures());
  }

  attach(canvases: Canvases, frame: Frame): void {
    this.#studio.setView(canvases, frame);
    const desk = this.#studio.openDesk;
    if (desk?.selection) desk.emit({ type: 'selectionChanged', data: { hasSelection: true } });
  }

  detach(): void {
    this.#pointers.stop();
    this.#pointers.forgetPen();
    this.#studio.setView(undefined, this.#studio.frame);
  }

  resize(frame: Frame): void {
    this.#studio.setView(this.#studio.canvases, frame);
  }

  /** The browser has thrown its canvases away, or may have. */
  renew(): void {
    this.#studio.openDesk?.display.renew();
  }

  /** A stroke is drawn with the brush, on the layer and after the step back that the person had asked for before. */
  point(input: PointerInput): void {
    const calls = input.phase === 'down' && this.#pointers.isIdle ? callsUnderWay() : undefined;
    if (this.#held) this.#held.push(input);
    else if (calls) {
      this.#held = [input];
      void calls.finally(() => {
        const held = this.#held ?? [];
        this.#held = undefined;
        for (const one of held) this.#pointers.handle(one);
      });
    } else this.#pointers.handle(input);
  }

  /** A pen comes near or goes away, without touching. */
  hover(isNear: boolean, time: number): void {
    this.#pointers.hover(isNear, time);
  }

  /** Ends a stroke that is on its way. */
  stop(): void {
    this.#held = undefined;
    this.#pointers.stop();
  }

  setDrawingEnabled(isEnabled: boolean): void {
    this.#pointers.isDrawingEnabled = isEnabled;
    if (!isEnabled) this.#pointers.stop();
  }

  holdTaps(holdsTaps: boolean): void {
    this.#pointers.holdsTaps = holdsTaps;
  }

  stopPicking(): void {
    this.#pointers.stopPicking();
  }

  setView(view: View): void {
    this.#moved((desk) => {
      desk.display.viewport.view = view;
    });
  }

  /** The whole document, upright and as wide as given around a point. */
  show(center: Point, width: number): void {
    this.#moved((desk) => desk.display.viewport.show(center, width));
  }

  /** Takes what lies under a point to another one, scaled and turned around it. */
  move(from: Point, to: Point, factor: number, turn: number): void {
    this.#moved((desk) => desk.display.viewport.move(from, to, factor, turn));
  }

  /**
   * What the screen shows around a point, one pixel for each of its logical ones, and none beyond the document. The
   * point itself is the pixel in the middle.
   */
  look({ x, y }: Point, reach: number): Pixels {
    const { desk } = this.#studio;
    const picture = desk.display.picture();
    const side = 2 * reach + 1;
    const seen = new Uint32Array(side * side);
    for (let i = 0; i < seen.length; i += 1) {
      const [u, v] = this.toDocument(x + (i % side) - reach, y + Math.floor(i / side) - reach);
      if (desk.has(u, v)) seen[i] = picture.words[Math.floor(v) * picture.width + Math.floor(u)]!;
    }
    return { width: side, height: side, data: new Uint8ClampedArray(seen.buffer) };
  }

  #moved(change: (desk: Desk) => void): void {
    const desk = this.#studio.openDesk;
    if (!desk) return;
    change(desk);
    desk.display.viewMoved();
  }

  /** The place in the document, in its pixels. */
  toDocument(x: number, y: number): readonly [number, number] {
    return this.#studio.desk.display.viewport.toDocument(x, y);
  }

  #gestures(): Gestures {
    const studio = this.#studio;
    const { strokes, emit } = studio;
    const penPoints = (samples: readonly Sample[]): PenPoint[] =>
      samples.map((sample) => {
        const [x, y] = this.toDocument(sample.x, sample.y);
        const azimuth = sample.azimuth - studio.desk.display.viewport.view.rotation;
        return { ...sample, x, y, azimuth };
      });
    return {
      beginStroke: (samples) => {
        const desk = studio.openDesk;
        if (!desk) return false;
        studio.settle?.();
        return strokes.begin(desk, penPoints(samples));
      },
      extendStroke: (samples) => strokes.extend(penPoints(samples)),
      endStroke: () => strokes.end(),
      cancelStroke: () => strokes.cancel(),
      holdView: (isHeld) => emit({ type: 'transformStateChanged', data: { nativeTwoFingerActive: isHeld } }),
      moveView: (from, to, factor, turn) => this.move(from, to, factor, turn),
      tap: (fingers) => emit({ type: taps[fingers], data: {} }),
      pickColor: (phase, { x, y }, pointerId) => {
        const desk = studio.openDesk;
        if (!desk) return;
        const [documentX, documentY] = this.toDocument(x, y);
        const size = { documentWidth: desk.width, documentHeight: desk.height };
        const data = { phase, pointerId, x, y, documentX, documentY, ...size };
        emit({ type: 'eyedropperGestureChanged', data });
      },
    };
  }
}
