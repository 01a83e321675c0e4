import { engineError } from '../../src/core/host/engine/errors.ts';
import { blendPixels, layerBlends } from '../../src/core/pixels/blend.ts';
import { unite, type Rect } from '../../src/core/pixels/geometry.ts';
import type { Layer } from '../../src/core/pixels/stack.ts';
import { Surface } from '../../src/core/pixels/surface.ts';
import type { Easel } from './easel.ts';
import { takePatches } from './artwork.ts';
import { editableLayer } from './layerTool.ts';
import { MovingPicture, type Cut } from './moving.ts';
import { selectionBounds } from './selection.ts';
import { takeSelected } from './selectionTool.ts';
import type { Workshop } from './workshop.ts';
import type { Matrix3 } from '../../src/core/pixels/matrix.ts';
import { drawTransformed } from './warp.ts';

const identity: Matrix3 = [1, 0, 0, 0, 1, 0, 0, 0, 1];

interface Warp {
  readonly easel: Easel;
  readonly cuts: readonly Cut[];
  readonly bounds: Rect;
  readonly picture: MovingPicture;
}

/**
 * Moves, rotates and scales layers, or the selected part of them. Their pixels change only at the end, as one undo
 * step. Until then, saves and exports contain the old ones. Any other change of the document applies the transform
 * first.
 */
export class WarpTool {
  #warp: Warp | undefined;
  readonly #workshop: Workshop;

  constructor(workshop: Workshop) {
    this.#workshop = workshop;
  }

  /** Returns the rectangle around the paint, if there is any. Fails with `LAYER_LOCKED` or `LAYER_HIDDEN`. */
  async begin(layerIds: readonly number[]): Promise<Rect | undefined> {
    const easel = await this.#workshop.ready();
    const layers = layerIds.map((id) => editableLayer(easel, id));
    if (layers.some(({ isHidden }) => isHidden))
      throw engineError('LAYER_HIDDEN', 'Nobody would see how a hidden layer moves');
    const cuts = layers.flatMap((layer) => cutOut(easel, layer) ?? []);
    let bounds: Rect | undefined;
    for (const { piece } of cuts) bounds = unite(bounds, piece.rect);
    if (!bounds) return undefined;
    this.#warp = { easel, cuts, bounds, picture: new MovingPicture(easel.stack, cuts) };
    this.#workshop.settle = () => this.finish(true);
    // The app shows a frame around the moving part, which replaces the selection's outline.
    if (easel.selectionInForce) easel.display.showSelection(undefined);
    easel.display.showMoving(this.#warp.picture);
    this.#tell(true);
    return bounds;
  }

  /** The matrix is relative to the start of the transform, not to the last call. */
  transform(matrix: Matrix3): void {
    if (!this.#warp) return;
    const { easel, picture } = this.#warp;
    picture.matrix = matrix;
    easel.display.showMoving(picture);
  }

  /** Does nothing if no transform has started. */
  finish(keeps: boolean): void {
    if (!this.#warp) return;
    const { easel, cuts, picture } = this.#warp;
    const { matrix } = picture;
    this.#workshop.settle = undefined;
    easel.display.showMoving(undefined);
    if (keeps && matrix.some((value, i) => Math.abs(value - identity[i]!) > 1e-9)) {
      easel.commit(easel.artwork.painted(cuts.flatMap((cut) => putDown(cut, matrix))));
      if (easel.selectionInForce) {
        easel.selection = undefined;
        easel.emit({ type: 'selectionChanged', data: { hasSelection: false } });
      }
    } else easel.display.showSelection(easel.selection);
    this.#tell(false);
    this.#warp = undefined;
  }

  #tell(open: boolean): void {
    const { easel, cuts, bounds } = this.#warp!;
    const { left, top, width, height } = bounds;
    const layerIds = cuts.map(({ layer }) => layer.id);
    const data = { open, layerIds, bounds: [left, top, width, height], nativeInteraction: false } as const;
    easel.emit({ type: 'warpStateChanged', data });
  }
}

function cutOut(easel: Easel, layer: Layer): Cut | undefined {
  const { surface } = layer;
  const selection = easel.selectionInForce;
  const area = selection && selectionBounds(selection);
  if (!selection || !area) {
    const rect = surface.bounds();
    return rect && { layer, piece: { rect, pixels: surface.cut(rect)! }, rest: undefined };
  }
  const rest = new Surface(surface.width, surface.height);
  rest.copy(surface, surface.whole);
  const taken = takeSelected(rest, selection, area, true);
  const rect = taken.bounds();
  return rect && { layer, piece: { rect, pixels: taken.cut(rect)! }, rest };
}

/** Draws the piece at its new place, over the part of its layer that stayed. */
function putDown({ layer: { surface }, piece, rest }: Cut, matrix: Matrix3) {
  const moved = new Surface(surface.width, surface.height);
  const area = drawTransformed(moved, piece, matrix);
  const patches = takePatches(surface, unite(piece.rect, area)!);
  if (rest) surface.copy(rest, piece.rect);
  else surface.put(piece.rect, undefined);
  if (area) {
    blendPixels(surface, moved, area, { blend: layerBlends.normal, opacity: 1 });
    surface.touch(area);
  }
  return patches;
}
