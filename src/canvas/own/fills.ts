import { spreadColor } from '../../core/drawing/colorDrop.ts';
import type { Rgb } from '../../core/color.ts';
import type { Point, Size } from '../../core/pixels/geometry.ts';
import { LegacySdkChannel as sdk } from '../../engine/legacy.ts';
import type { DocumentReader } from './reader.ts';

/** Fills areas. A fill counts at once, though its colour spreads for a moment. */
export class Fills {
  readonly #size: Size;
  readonly #reader: DocumentReader;
  readonly #toScreen: (place: Point) => Point;
  #last: Promise<void> | undefined;
  /** The fill whose colour is still spreading. */
  #spreading: object | undefined;

  constructor(size: Size, reader: DocumentReader, toScreen: (place: Point) => Point) {
    this.#size = size;
    this.#reader = reader;
    this.#toScreen = toScreen;
  }

  async drop(x: number, y: number, color: Rgb): Promise<void> {
    // The last drop may still be filling, but this one is for the layer that is active now.
    const target = this.#reader.snapshot();
    const last = this.finish();
    const drop = {};
    this.#spreading = drop;
    this.#last = (async () => {
      const { activeId: lid, layers } = await target;
      await last;
      const cross = !layers.find(({ layer }) => layer.id === lid)?.bounds;
      const fill = (extension: number) => {
        const place = this.#toScreen({ x, y });
        return sdk.floodfillAtPoint(place.x, place.y, color, { tolerance: 32, extension, lid, cross });
      };
      await sdk.openFloodfillPreview();
      const show = (growth: number) => this.#spreading === drop && fill(growth);
      await spreadColor(this.#size, show).finally(() => sdk.closeFloodfillPreview());
      await fill(0);
    })();
    return this.#last;
  }

  /** Ends the spreading, and waits until the area is filled. */
  async finish(): Promise<void> {
    this.#spreading = undefined;
    await this.#last?.catch(() => undefined);
  }
}
