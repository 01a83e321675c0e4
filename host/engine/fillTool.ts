import type { FillOptions } from '../../src/core/drawing/engine.ts';
import type { Easel } from './easel.ts';
import type { Layer, Stack } from '../../src/core/pixels/stack.ts';
import type { Surface } from '../../src/core/pixels/surface.ts';
import { takePatches, type Patch } from './artwork.ts';
import { findArea, markEdges, paintArea, paintedRect, type PaintOptions } from './fill.ts';
import { depthsOf, growSelection, type Selection } from './selection.ts';
import type { Workshop } from './workshop.ts';

/** Where a fill goes. */
interface Found {
  readonly area: Selection;
  /** What is like it in its own layer, where others show the edges. */
  readonly alike?: Selection;
  /** What it was. Nothing where its soft edges aren't in its own layer. */
  readonly ground: number | undefined;
}

/** What a preview shows at most, and how deep inside it each pixel lies. */
interface Preview extends Found {
  readonly surface: Surface;
  readonly depths: Uint8Array;
  /** The soft edges are only looked for when they are shown. */
  hasEdges: boolean;
  /** How it looked before. */
  patches: readonly Patch[];
}

/** The app's previews go through several tolerances, up to that of the fill itself. */
const previewTolerance = 32;

/** Pours colour into areas. Between `openPreview` and `closePreview` it only shows how that would look. */
export class FillTool {
  /** The document that shows previews instead of taking fills. */
  #previewed: Easel | undefined;
  #preview: Preview | undefined;
  readonly #workshop: Workshop;

  constructor(workshop: Workshop) {
    this.#workshop = workshop;
  }

  async openPreview(): Promise<void> {
    this.#previewed = await this.#workshop.ready();
  }

  closePreview(): void {
    this.#previewed = undefined;
    if (this.#preview) this.#workshop.settle?.();
  }

  /** From a place in document pixels. Outside the selection, nothing happens. */
  async fill(layerId: number, x: number, y: number, options: FillOptions): Promise<void> {
    const isPreview = this.#previewed !== undefined && this.#previewed === this.#workshop.openEasel;
    const easel = await (isPreview ? this.#workshop.whole() : this.#workshop.ready());
    const layer = easel.artwork.layer(layerId);
    const { surface, isLocked, isHidden, isAlphaLocked: keepsAlpha } = layer;
    const place = Math.floor(y) * easel.width + Math.floor(x);
    if (!easel.has(x, y) || easel.selectionInForce?.values[place] === 0) return;
    if (isLocked || isHidden) {
      const reason = isLocked ? 'locked' : 'hidden';
      if (!isPreview) easel.emit({ type: 'layerEditBlocked', data: { reason, layerId } });
      return;
    }
    const { color, tolerance, growth, seesAll } = options;
    const find = (difference: number): Found => {
      const around = [Math.floor(x), Math.floor(y), difference] as const;
      const area = findArea(seesAll ? easel.display.picture() : surface, ...around);
      if (seesAll) return { area, ground: undefined };
      const ground = surface.words[place]!;
      const open = ground >>> 24 === 0 && betweenLines(area, difference, place, layer, easel.artwork.stack);
      return open ? { area: findArea(surface, ...around, open), alike: area, ground } : { area, ground };
    };
    const paint = { color, selection: easel.selectionInForce, keepsAlpha };
    if (isPreview) {
      this.#preview ??= previewOf(surface, find(previewTolerance));
      // Whatever comes between finds the layer as it was. More previews may follow it, and stay previews.
      this.#workshop.settle = () => {
        this.#takeBack();
        this.#preview = undefined;
        this.#workshop.settle = undefined;
      };
      this.#show(this.#preview, growth, paint);
      return;
    }
    const found = find(tolerance);
    const area = growSelection(found.area, growth, false);
    // An area of another size doesn't end at its edges.
    const ground = growth === 0 ? found.ground : undefined;
    if (ground !== undefined) markEdges(surface, area, ground, found.alike);
    const rect = paintedRect(area);
    if (!rect) return;
    const patches = takePatches(surface, rect);
    paintArea(surface, area, rect, { ...paint, ...(ground !== undefined && { ground }) });
    easel.emit({ type: 'strokeStarted', data: { layerId, source: 'colorDrop' } });
    easel.commit(easel.artwork.painted(patches), false);
    easel.emit({ type: 'strokeEnded', data: { layerId, source: 'colorDrop' } });
  }

  /** Previews follow each other quickly, and only their size differs: none is looked for anew. */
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
    this.#workshop.easel.display.repaint(surface, rect);
  }

  #takeBack(): void {
    for (const { surface, rect, pixels } of this.#preview?.patches ?? []) {
      surface.put(rect, pixels);
      this.#workshop.easel.display.repaint(surface, rect);
    }
  }
}

/**
 * Where a layer is clear, the lines of others are edges, too: else only the first of the flat colours below or above them
 * would keep to them. Lines lie on layers that are clear there themselves; a faint one is a sketch to draw over.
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

/** What lies farther from the area's edge than so many steps. */
function innerPart(area: Selection, depths: Uint8Array, steps: number): Selection {
  const values = new Uint8Array(depths.length);
  for (let i = 0; i < depths.length; i += 1) if (depths[i]! > steps) values[i] = 255;
  return { ...area, values };
}

function patchesOf(surface: Surface, area: Selection): readonly Patch[] {
  const rect = paintedRect(area);
  return rect ? takePatches(surface, rect) : [];
}
