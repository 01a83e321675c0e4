import { HostError } from '../../../core/host/channel.ts';
import { isEqual } from '../../../core/isEqual.ts';
import { AppLogger } from '../../../core/log.ts';
import type { Point, Rect } from '../../../core/pixels/geometry.ts';
import { container, Controller } from '../../../core/state.ts';
import { showOverlayToast } from '../../../ui/notices.tsx';
import type { DragStage } from '../../../core/drawing/engine.ts';
import type { Drawing } from '../drawing.ts';
import { perDrawing } from '../tool.ts';
import { frameAround, matrixOf, type TransformFrame } from './transformFrame.ts';

interface Transform {
  /** Around the content at the start. `frame` is where it is now. */
  readonly bounds: Rect;
  readonly frame: TransformFrame;
}

const reasons: Readonly<Record<string, string>> = {
  LAYER_LOCKED: '图层已锁定，解锁后才能变换',
  LAYER_HIDDEN: '图层已隐藏，显示后才能变换',
};

/** Transforms a layer, or the selected part of it. Events from the engine tell when a transform begins and ends. */
class CanvasWarp extends Controller<Transform | undefined> {
  readonly #drawing: Drawing;

  constructor(drawing: Drawing) {
    super();
    this.#drawing = drawing;
  }

  override build(): undefined {
    const { engine, toolbox } = this.#drawing;
    this.ref.onDispose(
      engine.onEvent(({ type, data }) => {
        if (type === 'warpStateChanged' && data.open) {
          const [left, top, width, height] = data.bounds;
          const bounds = { left, top, width, height };
          this.state = { bounds, frame: frameAround(bounds) };
        } else if (type === 'warpStateChanged' || type === 'renderInvalidated') {
          this.state = undefined;
          container.controller(toolbox).deselectTool('transform');
        }
      }),
    );
  }

  get #tool() {
    return this.#drawing.engine.tools.warp;
  }

  /** Whether people see a change that isn't part of the drawing yet. */
  get isChanged(): boolean {
    return this.state !== undefined && !isEqual(this.state.frame, frameAround(this.state.bounds));
  }

  /** Transforms the active layer, or makes another one active first. */
  async begin(layerId?: number): Promise<void> {
    const { engine } = this.#drawing;
    const toolbox = container.controller(this.#drawing.toolbox);
    toolbox.selectTool('transform', () => this.#tool.finish(true));
    try {
      if (layerId !== undefined) await engine.tools.layers.switchToLayer(layerId);
      const { activeId, layers } = await engine.tools.document.snapshot();
      if (toolbox.state.tool !== 'transform') return;
      if (await this.#tool.begin([activeId])) return;
      const hasContent = layers.some(({ layer, bounds }) => layer.id === activeId && bounds);
      showOverlayToast(hasContent ? '选区内没有内容' : '图层上还没有内容');
    } catch (error) {
      const reason = error instanceof HostError ? reasons[error.code] : undefined;
      if (!reason) AppLogger.error('[画布变换][CanvasWarp.begin] 变换工具准备失败', error);
      showOverlayToast(reason ?? '变换未能开始，请重试');
    }
    toolbox.deselectTool('transform');
  }

  drag(stage: DragStage, frame = this.state?.frame): void {
    if (!this.state || !frame) return;
    const { bounds } = this.state;
    this.state = { bounds, frame };
    this.#drawing.engine.tell('warp', 'transform', matrixOf(bounds, frame), stage);
  }

  /** Puts everything back where it was. */
  cancel(): void {
    void this.#tool.finish(false);
  }

  /** Transforms the top layer with content around this point of the document. */
  async pick({ x, y }: Point): Promise<void> {
    const { layers } = await this.#drawing.engine.tools.document.snapshot();
    const found = layers.findLast(
      ({ layer, bounds }) =>
        !layer.isHidden &&
        bounds &&
        x >= bounds.left &&
        y >= bounds.top &&
        x < bounds.left + bounds.width &&
        y < bounds.top + bounds.height,
    );
    if (found) await this.begin(found.layer.id);
    else showOverlayToast('这里没有可变换的图层');
  }
}

export const transformOf = perDrawing('drawingTransform', (drawing) => new CanvasWarp(drawing));

/** Applies a transform in progress. For buttons and panels that start other work on the drawing. */
export function endTransform({ toolbox }: Pick<Drawing, 'toolbox'>): void {
  for (const tool of ['transform', 'pickLayer']) container.controller(toolbox).deselectTool(tool);
}
