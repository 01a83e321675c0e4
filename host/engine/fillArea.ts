import type { Rgb } from '../../src/core/color.ts';
import { layerBlends } from '../../src/core/pixels/blend.ts';
import { Compositor } from '../../src/core/pixels/compositor.ts';
import { clamp, unite, type Point, type Rect, type Size } from '../../src/core/pixels/geometry.ts';
import { plainLook, type Layer, type Stack } from '../../src/core/pixels/stack.ts';
import { paintIn, Surface } from '../../src/core/pixels/surface.ts';
import type { EngineDocument } from './engineDocument.ts';
import { darknessAt, directions, findArea, isThinAt, reach, type Edges } from './fill.ts';
import type { Selection } from './selection.ts';
import { withoutPaper } from './paper.ts';
import { alphaAt, linesOf, visible, withoutSketches } from './sketches.ts';

export interface FillOptions {
  readonly color: Rgb;
  /** The maximum difference per colour channel. */
  readonly tolerance: number;
  /** Grows the area by this many pixels. Negative values shrink it. */
  readonly growth: number;
  /**
   * All visible layers limit the area. Otherwise, only the layer itself and, where it is transparent, lines of others.
   */
  readonly seesAll: boolean;
}

/** An area to fill, and what its colour mixes with at soft edges. */
export interface FillArea {
  readonly area: Selection;
  readonly edges: Edges;
}

/**
 * Finds the area around a place of a layer. Where the layer is transparent, lines on other layers limit it, too.
 * Otherwise, only the first fill on a layer above or below the lines would stop at them.
 */
export function findFillArea(
  doc: EngineDocument,
  layer: Layer,
  x: number,
  y: number,
  { tolerance, seesAll }: Pick<FillOptions, 'tolerance' | 'seesAll'>,
): FillArea {
  const { surface } = layer;
  const { background, layers } = doc.stack;
  const start = { x: Math.floor(x), y: Math.floor(y) };
  // On paint, only this layer counts.
  const isPaint = !seesAll && alphaAt(surface, start.x, start.y) === 255;
  const drawn = layers.map((other) => (isPaint || other === layer ? other : withoutPaper(other)));
  let inked = isPaint ? layers : withoutSketches(drawn, layer, start.x, start.y);
  // Beside the lines of an inked sketch may be ink.
  const drawings = drawn.filter((_, i) => !inked[i]!.isHidden);
  const { x: left, y: top } = besideLines(drawings, layer, start, seesAll, doc.activeSelection);
  const place = top * doc.width + left;
  // Paint that the tolerance can't tell from nothing doesn't count.
  if (!seesAll && alphaAt(surface, left, top) > tolerance) {
    return { area: findArea(surface, left, top, tolerance), edges: edgesOf(place, surface, surface) };
  }

  if (left !== start.x || top !== start.y) inked = withoutSketches(drawn, layer, left, top);
  // Faint lines stop the colour like others, but its edges should look as faint.
  const asShown = (other: Layer) => {
    const { opacity } = layers.find(({ id }) => id === other.id)!;
    return other.opacity === opacity ? other : { ...other, opacity };
  };
  if (seesAll) {
    const sketches = layers.filter((other, i) => other !== inked[i]);
    const limits = composeAgain(doc.display.picture(), { background, layers: inked }, sketches);
    const area = findArea(limits, left, top, tolerance);
    const stack = { background, layers: inked.map(asShown) };
    const parts = partsAround(area, place);
    const seen = stack.layers.every((other, i) => other === inked[i]) ? limits : compose(stack, parts);
    return { area, edges: edgesOf(place, seen, backdropOf(layer, stack, seen, parts)) };
  }
  // Only layers that are transparent in the area itself count.
  const isLines = (other: Layer) => isSeen(other) && !other.isClipped && isFree(other, left, top);
  const lines = inked.filter((other) => other === layer || isLines(other));
  const area = findArea(surface, left, top, tolerance, paintedPlaces(lines, layer, tolerance));
  const stack = { background: { ...background, isHidden: true }, layers: lines.map(asShown) };
  const parts = partsAround(area, place);
  const seen = lines.length > 1 ? compose(stack, parts) : surface;
  return { area, edges: edgesOf(place, seen, backdropOf(layer, stack, seen, parts)) };
}

const edgesOf = (place: number, seen: Surface, backdrop: Surface): Edges => ({
  seen,
  backdrop,
  seenColor: seen.words[place]!,
  backdropColor: backdrop.words[place]!,
});

const isSeen = ({ isHidden, surface }: Layer) => !isHidden && surface.bounds() !== undefined;

/** Whether nothing can be seen of a layer there. */
const isFree = ({ surface }: Layer, x: number, y: number) => alphaAt(surface, x, y) < visible;

/** People often hit the lines of other layers in narrow places. The colour is for the nearest area beside them. */
function besideLines(
  layers: readonly Layer[],
  own: Layer,
  { x, y }: Point,
  seesAll: boolean,
  selection: Selection | undefined,
): Point {
  if (alphaAt(own.surface, x, y) === 255) return { x, y };
  const { width, height } = own.surface;
  const widest = Math.max(8, Math.max(width, height) / 100);
  const others = layers.filter((layer) => layer !== own && isSeen(layer));
  const isThin = (layer: Layer) =>
    !isFree(layer, x, y) && isThinAt(x, y, widest, (atX, atY) => isFree(layer, atX, atY));
  // Lines can also share a layer with areas. A fill that sees all layers can fill thin areas there, such as a strap, so
  // it only counts what is as dark as ink or pencil.
  const isDark = ({ surface }: Layer) => darknessAt(surface, x, y) >= 0.8 * alphaAt(surface, x, y);
  const lines = others.filter((layer) => linesOf(layer) || (isThin(layer) && (!seesAll || isDark(layer))));
  // Nor does it count a black area among lines.
  const isHit = (line: Layer) => (seesAll ? isThin(line) : !isFree(line, x, y));
  if (!lines.some(isHit)) return { x, y };
  const around = directions.flatMap(([dx, dy]) => [[dx, dy] as const, [-dx, -dy] as const]);
  for (let far = 1; far <= widest; far += 1) {
    for (const [dx, dy] of around) {
      const beside = {
        x: clamp(Math.round(x + dx * far), 0, width - 1),
        y: clamp(Math.round(y + dy * far), 0, height - 1),
      };
      if (selection?.values[beside.y * width + beside.x] === 0) continue;
      // A single free pixel is only the grain of a pencil.
      const isOpen = (distance: number) =>
        lines.every((line) => isFree(line, beside.x + dx * distance, beside.y + dy * distance));
      if ([0, 1, 2].every(isOpen)) return beside;
    }
  }
  return { x, y };
}

/** The document in small squares, to blend only those that are needed. */
function squaresOf({ width, height }: Size): Rect[] {
  const side = 64;
  const columns = Math.ceil(width / side);
  return Array.from({ length: columns * Math.ceil(height / side) }, (_, i) => {
    const [left, top] = [(i % columns) * side, Math.floor(i / columns) * side];
    return { left, top, width: Math.min(side, width - left), height: Math.min(side, height - top) };
  });
}

/** The squares with the area's soft edges, and the one where it begins. */
function partsAround(area: Selection, place: number): Rect[] {
  const { width, height, values } = area;
  const [x, y] = [place % width, Math.floor(place / width)];
  return squaresOf(area).filter((square) => {
    const [left, top] = [Math.max(0, square.left - reach), Math.max(0, square.top - reach)];
    const right = Math.min(width, square.left + square.width + reach);
    const bottom = Math.min(height, square.top + square.height + reach);
    if (x >= left && x < right && y >= top && y < bottom) return true;
    const first = values[top * width + left];
    for (let row = top; row < bottom; row += 1) {
      for (let i = row * width + left; i < row * width + right; i += 1) if (values[i] !== first) return true;
    }
    return false;
  });
}

/**
 * Colour continues under the lines of higher layers. It covers those of lower ones, but should look as if it were
 * below.
 */
function backdropOf(layer: Layer, stack: Stack, seen: Surface, parts: readonly Rect[]): Surface {
  const index = stack.layers.indexOf(layer);
  const below = stack.layers.slice(0, index);
  if (layer.blend !== layerBlends.normal || layer.isAlphaLocked || !below.some(isSeen)) return layer.surface;
  if (stack.layers.slice(index + 1).some(isSeen))
    return compose({ ...stack, layers: [...below, { ...layer, ...plainLook }] }, parts);
  // The picture itself changes with the preview.
  const backdrop = new Surface(seen.width, seen.height);
  for (const part of parts) backdrop.copy(seen, part);
  return backdrop;
}

/** Returns 1 for each pixel where another layer has paint. */
function paintedPlaces(lines: readonly Layer[], own: Layer, tolerance: number): Uint8Array<ArrayBuffer> {
  const { width, height } = own.surface;
  const limits = new Uint8Array(width * height);
  for (const { surface, opacity } of lines.filter((layer) => layer !== own)) {
    const { words } = surface;
    const least = tolerance / opacity;
    for (const tile of surface.tilesIn(surface.whole).filter((one) => !surface.isBlank(one))) {
      const rect = surface.tileRect(tile);
      for (let y = rect.top; y < rect.top + rect.height; y += 1) {
        const end = y * width + rect.left + rect.width;
        for (let i = end - rect.width; i < end; i += 1) {
          if (words[i]! >>> 24 > least) limits[i] = 1;
        }
      }
    }
  }
  return limits;
}

/** The picture after some layers have changed. Blends only the parts where these have paint. */
function composeAgain(picture: Surface, stack: Stack, changed: readonly Layer[]): Surface {
  if (changed.length === 0) return picture;
  const compositor = new Compositor(picture.width, picture.height);
  compositor.picture.copy(picture, picture.whole);
  for (const square of squaresOf(picture)) {
    const painted = changed.map(({ surface }) => paintIn(surface, square));
    const part = painted.reduce<Rect | undefined>((all, one) => unite(all, one), undefined);
    if (part) compositor.compose(stack, 0, part);
  }
  return compositor.picture;
}

function compose(stack: Stack, parts: readonly Rect[]): Surface {
  const { width, height } = stack.layers[0]!.surface;
  const compositor = new Compositor(width, height);
  for (const part of parts) compositor.compose(stack, 0, part);
  return compositor.picture;
}
