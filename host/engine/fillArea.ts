import type { Rgb } from '../../src/core/color.ts';
import { layerBlends } from '../../src/core/pixels/blend.ts';
import { Compositor } from '../../src/core/pixels/compositor.ts';
import type { Rect } from '../../src/core/pixels/geometry.ts';
import { plainLook, type Layer, type Stack } from '../../src/core/pixels/stack.ts';
import { Surface } from '../../src/core/pixels/surface.ts';
import type { EngineDocument } from './engineDocument.ts';
import { darknessAt, findArea, reach, type Edges } from './fill.ts';
import { selectionBounds, type Selection } from './selection.ts';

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
  const [left, top] = [Math.floor(x), Math.floor(y)];
  const place = top * doc.width + left;
  if (!seesAll && surface.words[place]! >>> 24 > 0) {
    return { area: findArea(surface, left, top, tolerance), edges: edgesOf(place, surface, surface) };
  }

  const { background, layers } = doc.stack;
  const inked = withoutSketches(layers, layer);
  if (seesAll) {
    const hasSketches = inked.some((other, i) => other !== layers[i]);
    const stack = { background, layers: inked };
    const seen = hasSketches ? compose(stack, surface.whole) : doc.display.picture();
    const area = findArea(seen, left, top, tolerance);
    return { area, edges: edgesOf(place, seen, backdropOf(layer, stack, seen, around(area))) };
  }
  // Only layers that are transparent in the area itself count.
  const isLines = (other: Layer) =>
    isSeen(other) && !other.isClipped && other.surface.words[place]! >>> 24 === 0;
  const lines = inked.filter((other) => other === layer || isLines(other));
  const area = findArea(surface, left, top, tolerance, paintedPlaces(lines, layer, tolerance));
  const stack = { background: { ...background, isHidden: true }, layers: lines };
  const seen = lines.length > 1 ? compose(stack, around(area)) : surface;
  return { area, edges: edgesOf(place, seen, backdropOf(layer, stack, seen, around(area))) };
}

const edgesOf = (place: number, seen: Surface, backdrop: Surface): Edges => ({
  seen,
  backdrop,
  seenColor: seen.words[place]!,
  backdropColor: backdrop.words[place]!,
});

const isSeen = ({ isHidden, surface }: Layer) => !isHidden && surface.bounds() !== undefined;

/** The area with its soft edges. */
function around(area: Selection): Rect {
  const { left, top, width, height } = selectionBounds(area)!;
  return { left: left - reach, top: top - reach, width: width + 2 * reach, height: height + 2 * reach };
}

/**
 * Colour continues under the lines of higher layers. It covers those of lower ones, but should look as if it were
 * below.
 */
function backdropOf(layer: Layer, stack: Stack, seen: Surface, rect: Rect): Surface {
  const index = stack.layers.indexOf(layer);
  const below = stack.layers.slice(0, index);
  if (layer.blend !== layerBlends.normal || layer.isAlphaLocked || !below.some(isSeen)) return layer.surface;
  if (stack.layers.slice(index + 1).some(isSeen))
    return compose({ ...stack, layers: [...below, { ...layer, ...plainLook }] }, rect);
  // The picture itself changes with the preview.
  const backdrop = new Surface(seen.width, seen.height);
  backdrop.copy(seen, rect);
  return backdrop;
}

/**
 * Fills ignore sketches. These are faint layers, if there are stronger ones, and layers that were drawn over in ink. Of
 * the latter, the parts that close gaps in the ink still count.
 */
function withoutSketches(layers: readonly Layer[], own: Layer): readonly Layer[] {
  const isFaint = (layer: Layer) => layer !== own && layer.opacity < 0.5;
  const hasOthers = layers.some((layer) => layer !== own && !isFaint(layer) && isSeen(layer));
  return layers.map((layer, i) => {
    if (layer === own || !isSeen(layer)) return layer;
    const ink = layers.slice(i + 1).find((higher) => isSeen(higher) && retraces(higher, layer));
    if (ink) return { ...layer, surface: gapsIn(ink.surface, layer.surface) };
    return hasOthers && isFaint(layer) ? { ...layer, isHidden: true } : layer;
  });
}

/** The parts of a sketch that connect two ends of ink lines. */
function gapsIn({ words: ink }: Surface, sketch: Surface): Surface {
  const { width, height, words } = sketch;
  const gaps = new Surface(width, height);
  const longest = Math.max(8, Math.ceil(Math.max(width, height) / 100));
  /** For each pixel, a bit for each direction in which ink is close on both sides: across, down, and both diagonals. */
  const between = new Uint8Array(width * height);
  const steps = [1, width, width + 1, width - 1];
  /** The last ink in each row, column and diagonal. */
  const last = steps.map(() => new Int32Array(width + height).fill(-1));
  for (let y = 0, i = 0; y < height; y += 1) {
    for (let x = 0; x < width; x += 1, i += 1) {
      if (ink[i]! >>> 24 <= 127) continue;
      for (let way = 0; way < 4; way += 1) {
        const row = way === 0 ? y : way === 1 ? x : way === 2 ? x - y + height : x + y;
        const from = last[way]![row]!;
        const step = steps[way]!;
        last[way]![row] = i;
        if (from < 0 || i - from > longest * step) continue;
        for (let at = from + step; at < i; at += step) between[at]! |= 1 << way;
      }
    }
  }
  for (const tile of sketch.tilesIn(sketch.whole).filter((one) => !sketch.isBlank(one))) {
    const rect = sketch.tileRect(tile);
    for (let y = rect.top; y < rect.top + rect.height; y += 1) {
      for (let x = rect.left, i = y * width + x; x < rect.left + rect.width; x += 1, i += 1) {
        // Gaps have ink at their ends, but not at their sides.
        const ways = between[i]!;
        if (((ways ^ (ways >>> 1)) & 0b101) === 0 || darknessAt(sketch, x, y) < visible) continue;
        gaps.words[i] = words[i]!;
        gaps.touch({ left: x, top: y, width: 1, height: 1 });
      }
    }
  }
  return gaps;
}

/** Whether most of a layer lies beside darker lines of a higher one. Looks at a few hundred places. */
function retraces({ surface: lines, opacity }: Layer, sketch: Layer): boolean {
  const { width, height } = lines;
  const near = Math.max(3, Math.max(width, height) / 100);
  const directions = Array.from({ length: 8 }, (_, turn) => (turn * Math.PI) / 4);
  const isRetraced = (x: number, y: number, own: number) => {
    const at = (angle: number, far: number) =>
      darknessAt(lines, x + Math.cos(angle) * far, y + Math.sin(angle) * far);
    // Unlike areas, lines have free space beside them.
    if (directions.filter((angle) => at(angle, 3 * near) < visible).length <= 4) return false;
    const isDarker = (angle: number) => {
      for (let far = 0; far <= near; far += 2) if (at(angle, far) * opacity > 1.1 * own) return true;
      return false;
    };
    return directions.some(isDarker);
  };
  let [painted, retraced] = [0, 0];
  for (let n = 1; n < 40_000 && painted < 400; n += 1) {
    // These steps spread the places evenly.
    const [x, y] = [((n * 0.754_877_67) % 1) * width, ((n * 0.569_840_29) % 1) * height];
    const own = darknessAt(sketch.surface, x, y) * sketch.opacity;
    if (own < visible) continue;
    painted += 1;
    if (isRetraced(x, y, own)) retraced += 1;
  }
  return retraced > 0.6 * painted;
}

/** Lines are at least this dark. */
const visible = 12;

/** Returns 1 for each pixel where another layer has paint. */
function paintedPlaces(lines: readonly Layer[], own: Layer, tolerance: number): Uint8Array<ArrayBuffer> {
  const { width, height } = own.surface;
  const limits = new Uint8Array(width * height);
  for (const { surface, opacity } of lines.filter((layer) => layer !== own)) {
    for (const tile of surface.tilesIn(surface.whole).filter((one) => !surface.isBlank(one))) {
      const rect = surface.tileRect(tile);
      for (let y = rect.top; y < rect.top + rect.height; y += 1) {
        const end = y * width + rect.left + rect.width;
        for (let i = end - rect.width; i < end; i += 1) {
          if ((surface.words[i]! >>> 24) * opacity > tolerance) limits[i] = 1;
        }
      }
    }
  }
  return limits;
}

function compose(stack: Stack, rect: Rect): Surface {
  const { width, height } = stack.layers[0]!.surface;
  const compositor = new Compositor(width, height);
  compositor.compose(stack, 0, rect);
  return compositor.picture;
}
