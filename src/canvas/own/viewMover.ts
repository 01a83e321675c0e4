import type { Point, Size } from '../../core/pixels/geometry.ts';
import { CanvasTransformChannel } from '../../engine/viewport.ts';
import { Placement } from '../../core/drawing/placement.ts';
import type { Viewport } from '../desk/viewport.ts';

/**
 * Moves the document on the engine's view. The engine takes only absolute places, so this class tracks where the
 * document is, also when the engine moves it itself under two fingers.
 */
export class ViewMover {
  element: HTMLElement | undefined;
  readonly #size: Size;
  readonly #placement: Placement;
  /** The number of places sent to the engine but not shown yet. Until then, it reports older ones. */
  #pendingCount = 0;
  #leftReserve = 0;
  #origin: Point | undefined;

  constructor(size: Size) {
    this.#size = size;
    this.#placement = new Placement(size.width, size.height);
  }

  /** The size in which a new view shows the document, in logical pixels. */
  get slot(): Size {
    this.#measure();
    const scale = this.#placement.zoom / devicePixelRatio;
    return { width: this.#size.width * scale, height: this.#size.height * scale };
  }

  show(center: Point, width: number): Promise<void> {
    return this.#place((placement) => placement.show(center, width));
  }

  move(from: Point, to: Point, factor: number, turn: number): Promise<void> {
    return this.#place((placement) => placement.move(from, to, factor, turn));
  }

  async #place(change: (placement: Placement) => void): Promise<void> {
    this.#measure();
    this.#sendOrigin();
    change(this.#placement);
    this.#pendingCount += 1;
    await CanvasTransformChannel.syncVeskViewportTransform({ ...this.#placement.view, reason: 'desk' });
  }

  setLeftReserve(width: number): void {
    if (width === this.#leftReserve) return;
    const isSwitched = width === 0 || this.#leftReserve === 0;
    this.#leftReserve = width;
    CanvasTransformChannel.syncAiPanelState({
      expanded: width > 0,
      canvasLayoutLeftReserveLogical: width,
      reason: isSwitched ? 'ai_panel_toggle' : 'ai_panel_resize',
    });
  }

  /** Takes over the place that the engine reports. */
  follow(shown: Viewport): void {
    if (this.#pendingCount > 0) {
      this.#pendingCount -= 1;
      return;
    }
    const { width, height } = this.#size;
    this.#measure();
    const middle = shown.toScreen({ x: width / 2, y: height / 2 });
    this.#placement.show(middle, shown.scale * width, (shown.angle * Math.PI) / 180);
  }

  #sendOrigin(): void {
    const { x, y } = this.element!.getBoundingClientRect();
    if (this.#origin && Math.hypot(x - this.#origin.x, y - this.#origin.y) <= 0.25) return;
    this.#origin = { x, y };
    CanvasTransformChannel.syncViewOriginInWindow({ x, y });
  }

  #measure(): void {
    const { clientWidth = 1, clientHeight = 1 } = this.element ?? {};
    this.#placement.frame = {
      width: Math.max(1, clientWidth),
      height: Math.max(1, clientHeight),
      pixelRatio: devicePixelRatio,
      leftReserve: this.#leftReserve,
    };
  }
}
