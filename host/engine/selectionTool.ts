import { HostError } from '../../src/core/host.ts';
import type { Desk } from './desk.ts';
import { takePatches } from './drawing.ts';
import { findArea } from './fill.ts';
import type { Rect } from '../../src/core/pixels/geometry.ts';
import { editableLayer, insertLayer } from './layerTool.ts';
import {
  combineSelections,
  ellipseSelection,
  emptySelection,
  featherSelection,
  growSelection,
  rectangleSelection,
  selectionBounds,
  type Combination,
  type Selection,
} from './selection.ts';
import type { Studio } from './studio.ts';
import { Surface } from '../../src/core/pixels/surface.ts';

export interface SimilarOptions {
  /** Without one, the whole picture counts. */
  readonly layerId?: number | undefined;
  /** The largest difference of a colour channel. */
  readonly tolerance: number;
  readonly growth: number;
  readonly combination: Combination;
}

/** Chooses the part of the document that strokes and fills are kept to. All places are in document pixels. */
export class SelectionTool {
  /** The selection as it was before its edge began to move. */
  #still: Selection | undefined;
  readonly #studio: Studio;

  constructor(studio: Studio) {
    this.#studio = studio;
  }

  /** Whether strokes and fills heed the selection. */
  setInForce(isInForce: boolean): void {
    this.#studio.desk.heedsSelection = isInForce;
  }

  /** The marching line alone, or what isn't selected dimmed as well. */
  showOutlineOnly(isOutlineOnly: boolean): void {
    const { desk } = this.#studio;
    desk.display.showSelection(desk.selection, !isOutlineOnly);
  }

  clear(): void {
    this.#set(undefined);
  }

  selectRectangle(rect: Rect, combination: Combination): void {
    const { width, height } = this.#studio.desk;
    this.#combine(rectangleSelection(width, height, rect), combination);
  }

  selectEllipse(rect: Rect, combination: Combination): void {
    const { width, height } = this.#studio.desk;
    this.#combine(ellipseSelection(width, height, rect), combination);
  }

  /** The shape of a picture's alpha, with the picture's corner at a place of the document. */
  async selectShape(
    image: Uint8Array<ArrayBuffer>,
    left: number,
    top: number,
    combination: Combination,
  ): Promise<void> {
    const { width, height, data } = await this.#studio.pictures.tools.png.read(image);
    const desk = await this.#studio.whole();
    const shape = emptySelection(desk.width, desk.height);
    for (let y = Math.max(0, -top); y < height && top + y < desk.height; y += 1) {
      for (let x = Math.max(0, -left); x < width && left + x < desk.width; x += 1) {
        shape.values[(top + y) * desk.width + left + x] = data[(y * width + x) * 4 + 3]!;
      }
    }
    this.#combine(shape, combination);
  }

  /** What is connected with a pixel and looks like it. */
  async selectSimilar(x: number, y: number, options: SimilarOptions): Promise<void> {
    const { layerId, tolerance, growth, combination } = options;
    const desk = await this.#studio.whole();
    if (!desk.has(x, y)) return;
    const surface = layerId === undefined ? desk.display.picture() : desk.drawing.layer(layerId).surface;
    this.#combine(
      growSelection(findArea(surface, Math.floor(x), Math.floor(y), tolerance), growth, true),
      combination,
    );
  }

  #combine(shape: Selection, combination: Combination): void {
    this.#set(combineSelections(this.#studio.desk.selection, shape, combination));
  }

  /** The edge begins to move. Each change up to `finish` starts from here, not from the one before. */
  begin(): void {
    this.#still = this.#studio.desk.selection;
  }

  grow(pixels: number, isRound: boolean): void {
    if (this.#still) this.#set(growSelection(this.#still, pixels, isRound));
  }

  feather(pixels: number): void {
    if (this.#still) this.#set(featherSelection(this.#still, pixels));
  }

  finish(keeps: boolean): void {
    if (this.#still && !keeps) this.#set(this.#still);
    this.#still = undefined;
  }

  /** Puts the selected pixels of a layer on a new one above it. With `cuts` they leave the old one. */
  async toNewLayer(layerId: number, cuts: boolean): Promise<number> {
    const desk = await this.#studio.ready();
    const source = cuts ? editableLayer(desk, layerId) : desk.drawing.layer(layerId);
    const area = desk.selection && selectionBounds(desk.selection);
    if (!desk.selection || !area) throw new HostError('NO_SELECTION', 'Nothing is selected');
    const surface = new Surface(desk.width, desk.height);
    surface.copy(source.surface, area);
    const patches = cuts ? takePatches(source.surface, area) : [];
    moveSelected(desk, source.surface, surface, area, cuts);
    return insertLayer(desk, { ...source, id: desk.newId(), name: '选区内容', surface }, layerId, patches);
  }

  #set(selection: Selection | undefined): void {
    const { desk } = this.#studio;
    desk.selection = selection && selectionBounds(selection) ? selection : undefined;
    desk.emit({ type: 'selectionChanged', data: { hasSelection: desk.selection !== undefined } });
  }
}

function moveSelected(desk: Desk, source: Surface, target: Surface, area: Rect, cuts: boolean): void {
  const { values } = desk.selection!;
  for (let y = area.top; y < area.top + area.height; y += 1) {
    for (let x = area.left; x < area.left + area.width; x += 1) {
      const i = y * desk.width + x;
      const alpha = target.data[i * 4 + 3]!;
      const taken = Math.round((alpha * values[i]!) / 255);
      target.data[i * 4 + 3] = taken;
      if (cuts) source.data[i * 4 + 3] = alpha - taken;
    }
  }
  target.touch(area);
  if (cuts) source.touch(area);
}
