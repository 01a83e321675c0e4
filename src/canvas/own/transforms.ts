import type { DragStage } from '../../core/drawing/engine.ts';
import type { Rect } from '../../core/pixels/geometry.ts';
import type { Matrix3 } from '../../core/pixels/matrix.ts';
import { LegacySdkChannel as sdk } from '../../engine/legacy.ts';

/** Moves, rotates and scales layers. */
export class Transforms {
  #layerIds: readonly number[] = [];
  #last: Promise<void> | undefined;
  #newestMatrix: Matrix3 | undefined;

  async begin(layerIds: readonly number[]): Promise<Rect | undefined> {
    this.#layerIds = layerIds;
    const [left, top, width, height] = (await sdk.startWarpOnLayers(layerIds)) ?? [];
    return height === undefined ? undefined : ({ left, top, width, height } as Rect);
  }

  change(matrix: Matrix3, stage: DragStage): Promise<void> {
    this.#last = this.#change(matrix, stage, this.#last);
    return this.#last;
  }

  async #change(matrix: Matrix3, stage: DragStage, last: Promise<void> | undefined): Promise<void> {
    this.#newestMatrix = matrix;
    await last?.catch(() => undefined);
    // While the engine was busy, the finger has moved on.
    if (stage === 'move' && matrix !== this.#newestMatrix) return;
    const [a, b, c, d, e, f, g, h, i] = matrix;
    await sdk.warpOnLayers(this.#layerIds, [a, d, 0, g, b, e, 0, h, 0, 0, 1, 0, c, f, 0, i], stage);
  }

  async finish(keeps: boolean): Promise<void> {
    await this.#last?.catch(() => undefined);
    await sdk.stopWarpOnLayers(this.#layerIds, keeps);
  }
}
