import { engineError } from '../../src/core/host/engine/errors.ts';
import type { StrokeSettings } from './brush/settings.ts';
import type { BrushImages } from './brush/images.ts';
import { Stroke, type PenPoint } from './brush/stroke.ts';
import type { Color } from '../../src/core/drawing/engine.ts';
import type { OpenDocument } from './openDocument.ts';
import type { Patch } from './artwork.ts';
import { forecast, recent } from './forecast.ts';
import { intersect, type Rect } from '../../src/core/pixels/geometry.ts';
import type { Layer } from '../../src/core/pixels/stack.ts';
import type { Selection } from './selection.ts';
import { Region, Surface } from '../../src/core/pixels/surface.ts';

export interface Pen {
  readonly brush: StrokeSettings;
  readonly images: BrushImages;
  readonly erases: boolean;
}

interface Running {
  readonly doc: OpenDocument;
  readonly stroke: Stroke;
  readonly layer: Layer;
  /** The selection at the start of the stroke. */
  readonly selection: Selection | undefined;
  readonly touched: Region;
  /** Tiles whose old pixels are in `#before`. */
  readonly saved: Set<number>;
  /** New points since the last frame. */
  points: PenPoint[];
  /** The last points, for the forecast. */
  recent: PenPoint[];
}

/** Must be shorter than the app's time-out. */
const maxWaitMs = 3000;

/** Draws strokes on the active layer. */
export class Strokes {
  pen: Pen | undefined;
  color: Color = [0, 0, 0];
  #running: Running | undefined;
  #before: Surface | undefined;
  #seed = 0;
  readonly #waiting = new Set<() => void>();

  /** Returns whether a stroke has begun. `isCoarse`: the pointer only reports whole screen pixels. */
  begin(doc: OpenDocument, points: readonly PenPoint[], isCoarse = false): boolean {
    const layer = doc.stack.layers.find(({ id }) => id === doc.activeId);
    if (!layer || !this.pen || doc.isOpening) return false;
    if (layer.isLocked || layer.isHidden) {
      const reason = layer.isLocked ? 'locked' : 'hidden';
      doc.emit({ type: 'layerEditBlocked', data: { reason, layerId: layer.id } });
      return false;
    }
    const { color, pen } = this;
    const { width, height } = doc;
    if (this.#before?.width !== width || this.#before.height !== height)
      this.#before = new Surface(width, height);
    this.#seed += 1;
    const options = { ...pen, color, width, height, seed: this.#seed, under: layer.surface };
    this.#running = {
      doc,
      stroke: new Stroke({ ...options, grid: Math.min(8, 1 / doc.display.viewport.zoom), isCoarse }),
      layer,
      selection: doc.activeSelection,
      touched: new Region(layer.surface),
      saved: new Set(),
      points: [],
      recent: [],
    };
    doc.emit({ type: 'strokeStarted', data: { layerId: layer.id } });
    this.extend(points);
    return true;
  }

  extend(points: readonly PenPoint[]): void {
    const running = this.#running;
    if (!running) return;
    running.points.push(...points);
    running.doc.display.drawSoon(() => this.#follow(running));
  }

  /** Draws once per frame, since pens report more points than that and each update redraws the stroke's end. */
  #follow(running: Running): void {
    const { doc, stroke, points } = running;
    const newest = points.at(-1);
    if (!newest || running !== this.#running) return;
    running.points = [];
    running.recent = recent([...running.recent, ...points]);
    // Also draws the predicted part, which the next update replaces.
    this.#lay(running, stroke.add(points, forecast(running.recent)));
    doc.display.newestPoint = newest.time;
  }

  #lay(running: Running, changed: Rect | undefined): void {
    const { doc, stroke, layer, selection, touched, saved } = running;
    const { surface } = layer;
    const rect = changed && intersect(changed, surface.whole);
    if (!rect) return;
    const before = this.#before!;
    for (const tile of surface.tilesIn(rect)) {
      if (!saved.has(tile)) before.copy(surface, surface.tileRect(tile));
      saved.add(tile);
    }
    const limits = { keepsAlpha: layer.isAlphaLocked, ...(selection && { selection: selection.values }) };
    for (const part of stroke.layOn(before, surface, rect, limits)) {
      surface.touch(part);
      touched.add(part);
      doc.display.outdate(part);
    }
  }

  end(): void {
    const running = this.#running;
    if (!running) return;
    this.#follow(running);
    this.#lay(running, running.stroke.end());
    const { doc, layer, touched } = running;
    const { surface, id } = layer;
    const patches = touched.take().map((rect): Patch => ({ surface, rect, pixels: this.#before!.cut(rect) }));
    this.#finish();
    doc.commit(doc.artwork.painted(patches), false);
    doc.emit({ type: 'strokeEnded', data: { layerId: id } });
  }

  cancel(): void {
    const running = this.#running;
    if (!running) return;
    const { doc, layer, touched } = running;
    for (const rect of touched.take()) {
      layer.surface.copy(this.#before!, rect);
      doc.display.outdate(rect);
    }
    this.#finish();
    doc.emit({ type: 'strokeCancelled', data: { layerId: layer.id } });
  }

  /** Call this when the document closes. */
  close(): void {
    this.cancel();
    this.#before = undefined;
  }

  #finish(): void {
    this.#running?.stroke.release();
    this.#running = undefined;
    for (const goOn of this.#waiting) goOn();
    this.#waiting.clear();
  }

  /** Resolves when no stroke is running. Commands wait for this, so that none changes layers during a stroke. */
  async idle(): Promise<void> {
    if (!this.#running) return;
    await new Promise<void>((resolve, reject) => {
      const goOn = () => {
        clearTimeout(timer);
        resolve();
      };
      const timer = setTimeout(() => {
        this.#waiting.delete(goOn);
        reject(engineError('STROKE_IN_PROGRESS', 'A stroke is being drawn'));
      }, maxWaitMs);
      this.#waiting.add(goOn);
    });
  }
}
