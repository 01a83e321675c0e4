import type { Color } from '../../src/core/drawing/engine.ts';
import { layerBlends } from '../../src/core/pixels/blend.ts';
import { Compositor } from '../../src/core/pixels/compositor.ts';
import type { Rect } from '../../src/core/pixels/geometry.ts';
import type { Layer, Stack } from '../../src/core/pixels/stack.ts';
import { Surface } from '../../src/core/pixels/surface.ts';
import type { OpenDocument } from './openDocument.ts';
import { plainLook } from './events.ts';
import { findArea, reach, type Edges } from './fill.ts';
import { selectionBounds, type Selection } from './selection.ts';

export interface FillOptions {
  readonly color: Color;
  /** The maximum difference per colour channel. */
  readonly tolerance: number;
  /** Grows the area by this many pixels, or shrinks it. */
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
 * Otherwise, only the first fill below or above the lines would keep to them.
 */
export function findFillArea(
  doc: OpenDocument,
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
  const clear = withoutSketches(layers, layer);
  if (seesAll) {
    const hasSketches = clear.some((other, i) => other !== layers[i]);
    const stack = { background, layers: clear };
    const seen = hasSketches ? compose(stack, surface.whole) : doc.display.picture();
    const area = findArea(seen, left, top, tolerance);
    return { area, edges: edgesOf(place, seen, backdropOf(layer, stack, seen, around(area))) };
  }
  // Only layers that are transparent in the area itself count.
  const isLines = (other: Layer) =>
    isSeen(other) && !other.isClipped && other.surface.words[place]! >>> 24 === 0;
  const lines = clear.filter((other) => other === layer || isLines(other));
  const area = findArea(surface, left, top, tolerance, limitsOf(lines, layer, tolerance));
  const stack = { background: { ...background, isHidden: true }, layers: lines };
  const seen = lines.length > 1 ? compose(stack, around(area)) : surface;
  return { area, edges: edgesOf(place, seen, backdropOf(layer, stack, seen, around(area))) };
}

const edgesOf = (place: number, seen: Surface, backdrop: Surface): Edges => ({
  seen,
  backdrop,
  seenGround: seen.words[place]!,
  ground: backdrop.words[place]!,
});

const isSeen = ({ isHidden, surface }: Layer) => !isHidden && surface.bounds() !== undefined;

/** The area with its soft edges. */
function around(area: Selection): Rect {
  const { left, top, width, height } = selectionBounds(area)!;
  return { left: left - reach, top: top - reach, width: width + 2 * reach, height: height + 2 * reach };
}

/** Colour runs on under the lines of higher layers. It covers lower ones, but should look as if it were below them. */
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

/** Hides faint layers: they are sketches to draw over, unless there is nothing else. */
function withoutSketches(layers: readonly Layer[], own: Layer): readonly Layer[] {
  const isFaint = (layer: Layer) => layer !== own && layer.opacity < 0.5;
  if (!layers.some((layer) => layer !== own && !isFaint(layer) && isSeen(layer))) return layers;
  return layers.map((layer) => (isFaint(layer) && isSeen(layer) ? { ...layer, isHidden: true } : layer));
}

/** Has 1 where another layer has paint. */
function limitsOf(lines: readonly Layer[], own: Layer, tolerance: number): Uint8Array<ArrayBuffer> {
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
