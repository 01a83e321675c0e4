import { combineValues } from '../../core/drawing/selection.ts';
import type { Combination, DrawingEngine, SelectedPart } from '../../core/drawing/engine.ts';
import { boxAround, intersect, unite, type Point, type Rect, type Size } from '../../core/pixels/geometry.ts';
import { LegacySdkChannel as sdk } from '../../engine/legacy.ts';

type Shapes = Pick<
  DrawingEngine['tools']['selection'],
  'selectRectangle' | 'selectEllipse' | 'selectLasso' | 'selectSimilar' | 'clear'
>;

/**
 * Engines can only add to their selection or subtract from it, and don't accept lassos. So the app computes the rest
 * and sends the finished selection.
 */
export function selectionShapes(documentSize: () => Size, toScreen: (place: Point) => Point): Shapes {
  let last: Promise<unknown> = Promise.resolve();
  /** Runs one call at a time, since each shape is combined with the last selection. */
  const inTurn =
    <A extends unknown[]>(select: (...args: A) => Promise<unknown>) =>
    async (...args: A): Promise<void> => {
      const turn = last.then(() => select(...args));
      last = turn.catch(() => undefined);
      await turn;
    };

  const combine = async (shape: SelectedPart | undefined, combination: Combination) => {
    const old = combination === 'replace' ? undefined : await sdk.readSelectionRegion();
    await select(combineParts(old, shape, combination));
  };

  return {
    selectRectangle: inTurn(async (rect, combination) => {
      const { left, top, width, height } = rect;
      if (combination === 'invert') {
        const path = new Path2D();
        path.rect(left, top, width, height);
        return combine(partWithin(path, rect, documentSize()), combination);
      }
      const corners = { x1: left, y1: top, x2: left + width, y2: top + height };
      return sdk.rectangleSelectionRegion(corners, combination);
    }),
    selectEllipse: inTurn(async (rect, combination) => {
      const [radiusX, radiusY] = [rect.width / 2, rect.height / 2];
      const [x1, y1] = [rect.left + radiusX, rect.top + radiusY];
      if (combination === 'invert') {
        const path = new Path2D();
        path.ellipse(x1, y1, radiusX, radiusY, 0, 0, 2 * Math.PI);
        return combine(partWithin(path, rect, documentSize()), combination);
      }
      return sdk.ovalSelectionRegion({ x1, y1, x2: x1 + radiusX, y2: y1 + radiusY }, combination);
    }),
    selectLasso: inTurn((points, combination) => {
      const path = new Path2D();
      for (const { x, y } of points) path.lineTo(x, y);
      return combine(partWithin(path, boxAround(points), documentSize()), combination);
    }),
    selectSimilar: inTurn(async (documentX, documentY, { layerId = -1, tolerance, growth, combination }) => {
      const { x, y } = toScreen({ x: documentX, y: documentY });
      const wand = { tolerance, edge: growth, layerId, cross: layerId < 0 };
      if (combination !== 'invert') return sdk.magicSelectionRegion(x, y, combination, wand);
      // Only the engine can find similar colours.
      const old = await sdk.readSelectionRegion();
      await sdk.magicSelectionRegion(x, y, 'replace', wand);
      return select(combineParts(old, await sdk.readSelectionRegion(), combination));
    }),
    clear: inTurn(() => sdk.clearSelectionRegion([])),
  };
}

async function select(part: SelectedPart | undefined): Promise<void> {
  if (!part?.values.some((value) => value > 0)) return sdk.clearSelectionRegion([]);
  const { left, top, width, height, values } = part;
  const pixels = new ImageData(width, height);
  values.forEach((value, i) => (pixels.data[i * 4 + 3] = value));
  const canvas = new OffscreenCanvas(width, height);
  canvas.getContext('2d')!.putImageData(pixels, 0, 0);
  const png = await canvas.convertToBlob({ type: 'image/png' });
  const image = new Uint8Array(await png.arrayBuffer());
  return sdk.lassoSelectionRegion({ image, x: left, y: top, width, height });
}

function combineParts(
  old: SelectedPart | undefined,
  shape: SelectedPart | undefined,
  combination: Combination,
): SelectedPart | undefined {
  if (!shape) return combination === 'replace' ? undefined : old;
  const area = unite(old, shape)!;
  return { ...area, values: combineValues(old && valuesIn(area, old), valuesIn(area, shape), combination) };
}

/** Extends the selection's values to a larger area. */
function valuesIn(area: Rect, { left, top, width, height, values }: SelectedPart): Uint8Array<ArrayBuffer> {
  const result = new Uint8Array(area.width * area.height);
  for (let y = 0; y < height; y += 1) {
    const start = (top - area.top + y) * area.width + left - area.left;
    result.set(values.subarray(y * width, (y + 1) * width), start);
  }
  return result;
}

/** The part of the document within a path, by the even-odd rule. */
function partWithin(path: Path2D, box: Rect, size: Size): SelectedPart | undefined {
  const area = intersect(box, { left: 0, top: 0, ...size });
  if (!area) return undefined;
  const canvas = new OffscreenCanvas(area.width, area.height);
  const context = canvas.getContext('2d', { willReadFrequently: true })!;
  context.translate(-area.left, -area.top);
  context.fill(path, 'evenodd');
  const { data } = context.getImageData(0, 0, area.width, area.height);
  return { ...area, values: Uint8Array.from({ length: data.length / 4 }, (_, i) => data[i * 4 + 3]!) };
}
