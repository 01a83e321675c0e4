import type { Desk } from './desk.ts';
import { takePatches } from './drawing.ts';
import { unite, type Rect } from '../../src/core/pixels/geometry.ts';
import { editableLayer } from './layerTool.ts';
import type { Layer } from '../../src/core/pixels/stack.ts';
import type { Studio } from './studio.ts';
import { drawTransformed, transformedRect, type Matrix3, type Piece } from './warp.ts';

interface Warped {
  readonly layer: Layer;
  readonly piece: Piece;
  /** Where it is drawn now. */
  shown: Rect | undefined;
}

const identity: Matrix3 = [1, 0, 0, 0, 1, 0, 0, 0, 1];

/** Moves, turns and scales what layers hold, while the person looks on. */
export class WarpTool {
  #warped: Warped[] = [];
  #matrix = identity;
  readonly #studio: Studio;

  constructor(studio: Studio) {
    this.#studio = studio;
  }

  /** Answers the rectangle around all that the layers hold; nothing when they are empty. */
  async begin(layerIds: readonly number[]): Promise<Rect | undefined> {
    const desk = await this.#studio.ready();
    let bounds: Rect | undefined;
    const warped: Warped[] = [];
    for (const layer of layerIds.map((id) => editableLayer(desk, id))) {
      const rect = layer.surface.bounds();
      if (!rect) continue;
      bounds = unite(bounds, rect);
      warped.push({ layer, piece: { rect, pixels: layer.surface.cut(rect)! }, shown: rect });
    }
    if (!bounds) return undefined;
    this.#warped = warped;
    // Whatever comes next finds the layers where they were moved to.
    this.#studio.settle = () => this.finish(true);
    this.#tell(desk, true, bounds);
    return bounds;
  }

  /** Shows the layers transformed. The matrix starts from how they lay at the beginning. */
  transform(matrix: Matrix3): void {
    this.#matrix = matrix;
    this.#draw(matrix, true);
  }

  finish(keeps: boolean): void {
    const first = this.#warped[0];
    if (!first) return;
    this.#studio.settle = undefined;
    const { desk } = this.#studio;
    this.#draw(identity, false);
    if (keeps && this.#matrix.some((value, i) => Math.abs(value - identity[i]!) > 1e-9)) {
      const patches = this.#warped.flatMap(({ layer, piece }) => {
        const reached = transformedRect(this.#matrix, piece.rect);
        return takePatches(layer.surface, unite(piece.rect, reached)!);
      });
      this.#draw(this.#matrix, false);
      desk.commit(desk.drawing.painted(patches));
    }
    this.#tell(desk, false, first.piece.rect);
    this.#warped = [];
    this.#matrix = identity;
  }

  #draw(matrix: Matrix3, isDraft: boolean): void {
    const { desk } = this.#studio;
    for (const warped of this.#warped) {
      const { surface } = warped.layer;
      const old = warped.shown;
      if (old) surface.put(old, undefined);
      if (matrix === identity) surface.put(warped.piece.rect, warped.piece.pixels);
      warped.shown =
        matrix === identity ? warped.piece.rect : drawTransformed(surface, warped.piece, matrix, isDraft);
      const changed = unite(old, warped.shown);
      if (changed) desk.display.repaint(surface, changed);
    }
  }

  #tell(desk: Desk, open: boolean, { left, top, width, height }: Rect): void {
    const layerIds = this.#warped.map(({ layer }) => layer.id);
    const bounds = [left, top, width, height] as const;
    desk.emit({ type: 'warpStateChanged', data: { open, layerIds, bounds, nativeInteraction: false } });
  }
}
