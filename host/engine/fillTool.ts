import type { FillOptions } from '../../src/core/drawing/engine.ts';
import type { OpenDocument } from './openDocument.ts';
import type { Layer, Stack } from '../../src/core/pixels/stack.ts';
import type { Surface } from '../../src/core/pixels/surface.ts';
import { takePatches, type Patch } from './artwork.ts';
import { findArea, markEdges, paintArea, paintedRect, type PaintOptions } from './fill.ts';
import { depthsOf, growSelection, type Selection } from './selection.ts';
import type { EngineState } from './engineState.ts';

interface Found {
  readonly area: Selection;
  /** The similar area in the layer itself, if lines of other layers limit `area`. */
  readonly alike?: Selection;
  /** The old colour. Undefined if the soft edges are on other layers. */
  readonly ground: number | undefined;
}

/** The largest area of a preview, and how far each pixel is from its edge. */
interface Preview extends Found {
  readonly surface: Surface;
  readonly depths: Uint8Array;
  /** Whether soft edges are marked already. */
  hasEdges: boolean;
  /** The old pixels. */
  patches: readonly Patch[];
}

/** The app's previews use several tolerances, up to that of the actual fill. */
const previewTolerance = 32;

/** Fills areas. Between `openPreview` and `closePreview`, fills are only previews. */
export class FillTool {
  /** The document that has an open preview. */
  #previewed: OpenDocument | undefined;
  #preview: Preview | undefined;
  readonly #state: EngineState;

  constructor(state: EngineState) {
    this.#state = state;
  }

  async openPreview(): Promise<void> {
    this.#previewed = await this.#state.docToChange();
  }

  closePreview(): void {
    this.#previewed = undefined;
    if (this.#preview) this.#state.settle?.();
  }

  /** Starts at a place in document pixels. Does nothing outside the selection. */
  async fill(layerId: number, x: number, y: number, options: FillOptions): Promise<void> {
    const isPreview = this.#previewed !== undefined && this.#previewed === this.#state.openDoc;
    const doc = await (isPreview ? this.#state.docToRead() : this.#state.docToChange());
    const layer = doc.artwork.layer(layerId);
    const { surface, isLocked, isHidden, isAlphaLocked: keepsAlpha } = layer;
    const place = Math.floor(y) * doc.width + Math.floor(x);
    if (!doc.has(x, y) || doc.activeSelection?.values[place] === 0) return;
    if (isLocked || isHidden) {
      const reason = isLocked ? 'locked' : 'hidden';
      if (!isPreview) doc.emit({ type: 'layerEditBlocked', data: { reason, layerId } });
      return;
    }
    const { color, tolerance, growth, seesAll } = options;
    const find = (difference: number): Found => {
      const around = [Math.floor(x), Math.floor(y), difference] as const;
      const area = findArea(seesAll ? doc.display.picture() : surface, ...around);
      if (seesAll) return { area, ground: undefined };
      const ground = surface.words[place]!;
      const open = ground >>> 24 === 0 && betweenLines(area, difference, place, layer, doc.artwork.stack);
      return open ? { area: findArea(surface, ...around, open), alike: area, ground } : { area, ground };
    };
    const paint = { color, selection: doc.activeSelection, keepsAlpha };
    if (isPreview) {
      this.#preview ??= previewOf(surface, find(previewTolerance));
      // Other commands get the unchanged layer. Deferred fills are still previews.
      this.#state.settle = () => {
        this.#takeBack();
        this.#preview = undefined;
        this.#state.settle = undefined;
      };
      this.#show(this.#preview, growth, paint);
      return;
    }
    const found = find(tolerance);
    const area = growSelection(found.area, growth, false);
    // A grown area doesn't end at the soft edges.
    const ground = growth === 0 ? found.ground : undefined;
    if (ground !== undefined) markEdges(surface, area, ground, found.alike);
    const rect = paintedRect(area);
    if (!rect) return;
    const patches = takePatches(surface, rect);
    paintArea(surface, area, rect, { ...paint, ...(ground !== undefined && { ground }) });
    doc.emit({ type: 'strokeStarted', data: { layerId, source: 'colorDrop' } });
    doc.commit(doc.artwork.painted(patches), false);
    doc.emit({ type: 'strokeEnded', data: { layerId, source: 'colorDrop' } });
  }

  /** Successive previews differ only in size, so the area is searched only once. */
  #show(preview: Preview, growth: number, options: PaintOptions): void {
    this.#takeBack();
    const { surface, area, depths } = preview;
    const ground = growth >= 0 ? preview.ground : undefined;
    if (ground !== undefined && !preview.hasEdges) {
      markEdges(surface, area, ground, preview.alike);
      preview.hasEdges = true;
      preview.patches = patchesOf(surface, area);
    }
    const part = growth < 0 ? innerPart(area, depths, -growth) : area;
    const rect = paintedRect(part);
    if (!rect) return;
    paintArea(surface, part, rect, { ...options, ...(ground !== undefined && { ground }) });
    this.#state.doc.display.repaint(surface, rect);
  }

  #takeBack(): void {
    for (const { surface, rect, pixels } of this.#preview?.patches ?? []) {
      surface.put(rect, pixels);
      this.#state.doc.display.repaint(surface, rect);
    }
  }
}

/**
 * Where a layer is transparent, lines on other layers also limit a fill. Otherwise, only the first fill below or above
 * the lines would keep to them. Only layers that are transparent in the area itself count. Faint lines are sketches,
 * which are ignored.
 */
function betweenLines(
  area: Selection,
  tolerance: number,
  place: number,
  layer: Layer,
  { layers }: Stack,
): Selection | undefined {
  const isLines = ({ id, isHidden, isClipped, opacity, surface }: Layer) =>
    id !== layer.id && !isHidden && !isClipped && opacity >= 0.5 && surface.words[place]! >>> 24 === 0;
  let values: Selection['values'] | undefined;
  for (const { surface, opacity } of layers.filter(isLines)) {
    const bounds = surface.bounds();
    if (!bounds) continue;
    values ??= area.values.slice();
    const { left, top, width, height } = bounds;
    for (let y = top; y < top + height; y += 1) {
      const end = y * area.width + left + width;
      for (let i = end - width; i < end; i += 1) {
        if ((surface.words[i]! >>> 24) * opacity > tolerance) values[i] = 0;
      }
    }
  }
  return values && { ...area, values };
}

function previewOf(surface: Surface, found: Found): Preview {
  const { area } = found;
  return { ...found, surface, depths: depthsOf(area), hasEdges: false, patches: patchesOf(surface, area) };
}

/** The part that is more than `steps` pixels from the area's edge. */
function innerPart(area: Selection, depths: Uint8Array, steps: number): Selection {
  const values = new Uint8Array(depths.length);
  for (let i = 0; i < depths.length; i += 1) if (depths[i]! > steps) values[i] = 255;
  return { ...area, values };
}

function patchesOf(surface: Surface, area: Selection): readonly Patch[] {
  const rect = paintedRect(area);
  return rect ? takePatches(surface, rect) : [];
}
