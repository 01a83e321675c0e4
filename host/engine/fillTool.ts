import type { FillOptions } from '../../src/canvas/desk/engine.ts';
import type { Easel } from './easel.ts';
import type { Layer } from '../../src/core/pixels/stack.ts';
import type { Surface } from '../../src/core/pixels/surface.ts';
import { takePatches, type Patch } from './artwork.ts';
import { findArea, markEdges, paintArea, paintedRect, type PaintOptions } from './fill.ts';
import { depthsOf, growSelection, type Selection } from './selection.ts';
import type { Workshop } from './workshop.ts';

/** What a preview shows at most, and how deep inside it each pixel lies. */
interface Preview {
  readonly surface: Surface;
  readonly area: Selection;
  readonly depths: Uint8Array;
  /** How it looked before. */
  readonly patches: readonly Patch[];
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
    const find = (difference: number) => {
      const around = [Math.floor(x), Math.floor(y), difference] as const;
      const area = findArea(seesAll ? easel.display.picture() : surface, ...around);
      const isClear = surface.words[place]! >>> 24 === 0;
      if (seesAll || !isClear || !hasOthers(easel, layer)) return { area };
      return { area: findArea(easel.display.picture(), ...around, area), alike: area };
    };
    const paint = { color, selection: easel.selectionInForce, keepsAlpha };
    if (isPreview) {
      this.#preview ??= previewOf(surface, find(previewTolerance).area);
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
    // The edges of what other layers show aren't in this one, and an area of another size doesn't end at its edges.
    const ground = seesAll || growth !== 0 ? undefined : surface.words[place]!;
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
  #show({ surface, area, depths }: Preview, growth: number, options: PaintOptions): void {
    this.#takeBack();
    const values = new Uint8Array(depths.length);
    for (let i = 0; i < depths.length; i += 1) if (depths[i]! > -growth) values[i] = area.values[i]!;
    const part = { ...area, values };
    const rect = paintedRect(part);
    if (!rect) return;
    paintArea(surface, part, rect, options);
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
 * Whether other layers show something. Where a layer is still clear, that makes edges, too: else only the first of the flat
 * colours below some lines would keep to them.
 */
const hasOthers = (easel: Easel, layer: Layer) =>
  easel.artwork.stack.layers.some(
    (other) => other.id !== layer.id && !other.isHidden && other.surface.bounds(),
  );

function previewOf(surface: Surface, area: Selection): Preview {
  const rect = paintedRect(area);
  return { surface, area, depths: depthsOf(area), patches: rect ? takePatches(surface, rect) : [] };
}
