import type { Point, Size } from '../../core/pixels/geometry.ts';
import { CanvasTransformChannel } from '../../engine/viewport.ts';
import { Placement } from '../../core/drawing/placement.ts';
import type { Viewport } from '../desk/viewport.ts';

/**
 * Moves the document on the engine's view. The engine is told where it shall lie, not how far to move it, so this side
 * knows where it is: also when the engine itself has moved it, under two fingers.
 */
export class ViewMover {
  element: HTMLElement | undefined;
  readonly #size: Size;
  readonly #placement: Placement;
  /** Places that the engine was told and hasn't shown yet: until then, it tells of older ones. */
  #underWay = 0;
  #leftReserve = 0;

  constructor(size: Size) {
    this.#size = size;
    this.#placement = new Placement(size.width, size.height);
  }

  show(center: Point, width: number): Promise<void> {
    return this.#place((placement) => placement.show(center, width));
  }

  move(from: Point, to: Point, factor: number, turn: number): Promise<void> {
    return this.#place((placement) => placement.move(from, to, factor, turn));
  }

  async #place(change: (placement: Placement) => void): Promise<void> {
    this.#measure();
    change(this.#placement);
    this.#underWay += 1;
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

  /** The engine has told where the document lies now. */
  follow(shown: Viewport): void {
    if (this.#underWay > 0) {
      this.#underWay -= 1;
      return;
    }
    const { width, height } = this.#size;
    this.#measure();
    const middle = shown.toScreen({ x: width / 2, y: height / 2 });
    this.#placement.show(middle, shown.scale * width, (shown.angle * Math.PI) / 180);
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
