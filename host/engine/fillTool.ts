import { takePatches, type Patch } from './drawing.ts';
import { findArea, paintArea, paintedRect } from './fill.ts';
import { growSelection } from './selection.ts';
import type { Studio } from './studio.ts';
import type { Color } from './strokes.ts';

export interface FillOptions {
  readonly color: Color;
  /** The largest difference of a colour channel. */
  readonly tolerance: number;
  /** Pixels that the area is grown by, or shrunk. */
  readonly growth: number;
  /** Edges of all visible layers count, not only the layer's own. */
  readonly seesAll: boolean;
}

/** Pours colour into areas. Between `openPreview` and `closePreview` it only shows how that would look. */
export class FillTool {
  #isPreview = false;
  #shown: readonly Patch[] = [];
  readonly #studio: Studio;

  constructor(studio: Studio) {
    this.#studio = studio;
  }

  async openPreview(): Promise<void> {
    await this.#studio.ready();
    this.#isPreview = true;
    this.#studio.settle = () => this.closePreview();
  }

  closePreview(): void {
    this.#takeBack();
    this.#isPreview = false;
    this.#studio.settle = undefined;
  }

  /** From a place in document pixels. */
  async fill(layerId: number, x: number, y: number, options: FillOptions): Promise<void> {
    const { color, tolerance, growth, seesAll } = options;
    const desk = this.#isPreview ? this.#studio.desk : await this.#studio.ready();
    this.#takeBack();
    const { surface, isLocked, isHidden, isAlphaLocked } = desk.drawing.layer(layerId);
    if (!desk.has(x, y)) return;
    if (isLocked || isHidden) {
      const reason = isLocked ? 'locked' : 'hidden';
      if (!this.#isPreview) desk.emit({ type: 'layerEditBlocked', data: { reason, layerId } });
      return;
    }
    const found = findArea(
      seesAll ? desk.display.picture() : surface,
      Math.floor(x),
      Math.floor(y),
      tolerance,
    );
    const area = growSelection(found, growth, false);
    const rect = paintedRect(area);
    if (!rect) return;
    const patches = takePatches(surface, rect);
    paintArea(surface, area, rect, { color, selection: desk.selectionInForce, keepsAlpha: isAlphaLocked });
    desk.display.repaint(surface, rect);
    if (this.#isPreview) {
      this.#shown = patches;
      return;
    }
    desk.emit({ type: 'strokeStarted', data: { layerId, source: 'colorDrop' } });
    desk.commit(desk.drawing.painted(patches), false);
    desk.emit({ type: 'strokeEnded', data: { layerId, source: 'colorDrop' } });
  }

  #takeBack(): void {
    for (const { surface, rect, pixels } of this.#shown) {
      surface.put(rect, pixels);
      this.#studio.desk.display.repaint(surface, rect);
    }
    this.#shown = [];
  }
}
