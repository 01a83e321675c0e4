/*
 * Draws a stack of layers while pieces of some of them follow a matrix. Visible groups are first
 * turned into parts, whose pixels lie ready in canvases: still neighbours are flattened into one
 * image, while groups with a moving layer keep their images apart. Each draw then paints the parts
 * from bottom to top, so a new `matrix` needs no new images. The stack is read only when parts are
 * made, which happens at the first draw, when the zoom crosses a halving level, and after `renew`.
 */
import { layerBlends } from '../../src/core/pixels/blend.ts';
import { Compositor, visibleGroups, type Group } from '../../src/core/pixels/compositor.ts';
import type { Rect, Size } from '../../src/core/pixels/geometry.ts';
import type { Layer, Stack } from '../../src/core/pixels/stack.ts';
import type { Surface } from '../../src/core/pixels/surface.ts';
import type { Placement } from '../../src/core/drawing/placement.ts';
import type { Matrix3 } from '../../src/core/pixels/matrix.ts';
import { halve, type Piece } from './shrink.ts';

/** The part of a layer that is being moved. */
export interface Cut {
  /**
   * This must be the same object as in the stack, because cuts are found by identity. A copy would
   * be drawn as if it stood still.
   */
  readonly layer: Layer;
  readonly piece: Piece;
  /** The part that stays. */
  readonly rest: Surface | undefined;
}

/**
 * The canvas modes of our blend modes. There is none for linear burn, so its colours are only right after the
 * transform.
 */
const operations: Readonly<Record<number, GlobalCompositeOperation>> = {
  [layerBlends.normal]: 'source-over',
  [layerBlends.multiply]: 'multiply',
  [layerBlends.screen]: 'screen',
  [layerBlends.overlay]: 'overlay',
  [layerBlends.darken]: 'darken',
  [layerBlends.lighten]: 'lighten',
  [layerBlends.colorBurn]: 'color-burn',
  [layerBlends.colorDodge]: 'color-dodge',
  [layerBlends.linearBurn]: 'multiply',
  [layerBlends.linearDodge]: 'lighter',
  [layerBlends.hardLight]: 'hard-light',
  [layerBlends.softLight]: 'soft-light',
  [layerBlends.saturation]: 'saturation',
  [layerBlends.hue]: 'hue',
  [layerBlends.luminosity]: 'luminosity',
  [layerBlends.color]: 'color',
  [layerBlends.difference]: 'difference',
  [layerBlends.exclusion]: 'exclusion',
};

/**
 * The canvas may be halved, but `rect` stays in full-size document pixels.
 */
interface Sheet {
  readonly canvas: OffscreenCanvas;
  readonly rect: Rect;
  readonly moves: boolean;
}

type Look = Pick<Layer, 'blend' | 'opacity'>;

/** A layer, or several that are already blended. */
interface Part extends Look {
  /**
   * The still pixels come first and the moving piece lies above them. An empty layer has no
   * sheets.
   */
  readonly sheets: readonly Sheet[];
  readonly clipped: readonly Part[];
}

const plain: Look = { blend: layerBlends.normal, opacity: 1 };

/**
 * Shows layers during a transform. The document's pixels don't change. Instead, the browser draws moving and static
 * parts as images, which is fast enough to follow a finger.
 */
export class MovingPicture {
  /** From the original to the current place. */
  matrix: Matrix3 = [1, 0, 0, 0, 1, 0, 0, 0, 1];
  readonly #stack: Stack;
  readonly #cuts: readonly Cut[];
  #parts: readonly Part[] = [];
  /** How often the images were halved to match the screen's resolution. */
  #level = -1;
  /**
   * Two canvases that `#drawGroup` uses in turn and that are kept between draws.
   */
  readonly #scratches: OffscreenCanvas[] = [];

  constructor(stack: Stack, cuts: readonly Cut[]) {
    this.#stack = stack;
    this.#cuts = cuts;
  }

  /** Call this if the browser may have cleared its canvases. */
  renew(): void {
    // No zoom gives this level, so the next draw makes all parts again.
    this.#level = -1;
  }

  draw(context: OffscreenCanvasRenderingContext2D, viewport: Placement): void {
    // Zoom 1 or more gives level 0, 0.5 gives 1, and 0.3 also gives 1, as -log2(0.3) is about 1.7.
    // Rounding down keeps the images at least as fine as the screen.
    const level = Math.max(0, Math.floor(-Math.log2(viewport.zoom)));
    if (level !== this.#level) {
      // This must be set before the parts are made, because `#sheet` halves by it.
      this.#level = level;
      this.#parts = this.#makeParts();
    }
    // Clearing and placing groups count in canvas pixels, so the context must arrive without a
    // transform.
    context.clearRect(0, 0, context.canvas.width, context.canvas.height);
    for (const part of this.#parts) this.#drawPart(context, part, viewport);
  }

  #drawPart(context: OffscreenCanvasRenderingContext2D, part: Part, viewport: Placement): void {
    const { sheets, clipped } = part;
    // A single sheet can take its blend mode and opacity directly. Several must be joined first,
    // or the look would apply twice where they overlap: two sheets at opacity 0.5 would cover
    // 0.75.
    const isPlain = sheets.length === 1 && clipped.length === 0;
    const group = isPlain ? undefined : this.#drawGroup(part, context.canvas, viewport);
    context.save();
    applyLook(context, part);
    if (group) context.drawImage(group, 0, 0);
    else this.#drawSheet(context, sheets[0]!, viewport);
    context.restore();
  }

  /** A layer with those that are clipped to it. */
  #drawGroup({ sheets, clipped }: Part, size: Size, viewport: Placement): OffscreenCanvas {
    let group = this.#scratch(0, size);
    for (const sheet of sheets) this.#drawSheet(group, sheet, viewport);
    for (const [i, part] of clipped.entries()) {
      // A canvas can't blend and clip in one step. Where the layer below is translucent, this is only an approximation.
      const next = this.#scratch((i + 1) % 2, size);
      // Starting from a copy lets the clipped part blend with what lies below it. The copy needs
      // the other scratch canvas, since fetching one clears it: the first clipped part uses 1, the
      // next 0, and so on.
      next.drawImage(group.canvas, 0, 0);
      applyLook(next, part);
      for (const sheet of part.sheets) this.#drawSheet(next, sheet, viewport);
      // The opacity of the part must not weaken the clipping step, which keeps the result only
      // where the group below has pixels.
      next.globalAlpha = 1;
      next.globalCompositeOperation = 'destination-in';
      next.drawImage(group.canvas, 0, 0);
      group = next;
    }
    return group.canvas;
  }

  #scratch(index: number, { width, height }: Size): OffscreenCanvasRenderingContext2D {
    // Setting the size resets the context as well, so no blend mode or opacity is left over from
    // earlier use.
    const canvas = (this.#scratches[index] ??= new OffscreenCanvas(width, height));
    // This also clears the canvas.
    canvas.width = width;
    canvas.height = height;
    return canvas.getContext('2d')!;
  }

  #drawSheet(context: OffscreenCanvasRenderingContext2D, sheet: Sheet, viewport: Placement): void {
    const { canvas, rect, moves } = sheet;
    const [a, b, c, d, e, f] = viewport.matrix;
    context.save();
    // Our matrices are stored row by row, but the canvas expects columns, hence the changed order.
    // The last row is ignored.
    context.setTransform(a, d, b, e, c, f);
    if (moves) {
      const [ma, mb, mc, md, me, mf] = this.matrix;
      // This multiplies from the right, so a point is first moved within the document and then
      // placed on the screen.
      context.transform(ma, md, mb, me, mc, mf);
    }
    context.imageSmoothingEnabled = viewport.isSmooth;
    // At level 2, a canvas 100 wide is drawn 400 wide.
    const scale = 2 ** this.#level;
    context.drawImage(canvas, rect.left, rect.top, canvas.width * scale, canvas.height * scale);
    context.restore();
  }

  /**
   * For example, with still A, moving B, still C, still D set to multiply and still E, from the
   * bottom up, the parts are the background with A, then B, C, D and E. Without B, all would be
   * one image.
   */
  #makeParts(): Part[] {
    const { background, layers } = this.#stack;
    const parts: Part[] = [];
    const hidden = { ...background, isHidden: true };
    /** Static neighbours become one image, which includes the background if nothing below them moves. */
    let still: Group[] = [];
    const putDown = ({ blend, opacity } = plain) => {
      if (still.length > 0 || parts.length === 0) {
        // A visible background in a later image would cover the moving parts below it.
        const under = parts.length === 0 ? background : hidden;
        const together = still.flatMap(({ base, clipped }) => [base, ...clipped]);
        // The first layer supplies the size, so the stack must have at least one layer.
        const sheet = this.#sheetOf(compose({ background: under, layers: together }, layers[0]!.surface));
        parts.push({ blend, opacity, sheets: [sheet], clipped: [] });
      }
      still = [];
    };
    for (const group of visibleGroups(layers)) {
      const { base, clipped } = group;
      const moves = [base, ...clipped].some((layer) => this.#cutOf(layer));
      if (moves) {
        // Puts down what lies below first, to keep the order. If nothing does, this still adds the
        // background.
        putDown();
        parts.push({ ...this.#partOf(base), clipped: clipped.map((layer) => this.#partOf(layer)) });
      } else if (parts.length === 0 || base.blend === layerBlends.normal) still.push(group);
      else {
        putDown();
        // Above a moving part, another blend mode depends on pixels that change. The group is
        // therefore composed with a plain look, and its real look is applied at each draw.
        still = [{ base: { ...base, ...plain }, clipped }];
        putDown(base);
      }
    }
    // If no group is visible, this shows the background alone.
    putDown();
    return parts;
  }

  #cutOf(layer: Layer): Cut | undefined {
    return this.#cuts.find((cut) => cut.layer === layer);
  }

  #partOf(layer: Layer): Part {
    const { blend, opacity, surface } = layer;
    const cut = this.#cutOf(layer);
    // With no rest, the whole layer moves and only its piece is drawn.
    const still = cut ? cut.rest : surface;
    const sheets = still?.bounds() ? [this.#sheetOf(still)] : [];
    if (cut) sheets.push(this.#sheet(cut.piece.pixels, cut.piece.rect, true));
    return { blend, opacity, sheets, clipped: [] };
  }

  #sheetOf(surface: Surface): Sheet {
    return this.#sheet(surface.words, surface.whole, false);
  }

  #sheet(words: Uint32Array<ArrayBuffer>, whole: Rect, moves: boolean): Sheet {
    let [pixels, rect] = [words, whole];
    for (let i = 0; i < this.#level; i += 1) ({ pixels, rect } = halve(pixels, rect));
    const { width, height } = rect;
    const canvas = new OffscreenCanvas(width, height);
    // A view of the same memory, not a copy. The offset matters if the pixels don't begin at the
    // start of their buffer.
    const data = new Uint8ClampedArray(pixels.buffer, pixels.byteOffset, width * height * 4);
    canvas.getContext('2d')!.putImageData(new ImageData(data, width, height), 0, 0);
    return { canvas, rect: whole, moves };
  }
}

function applyLook(context: OffscreenCanvasRenderingContext2D, { blend, opacity }: Look): void {
  context.globalAlpha = opacity;
  // A blend mode without an entry is drawn as normal.
  context.globalCompositeOperation = operations[blend] ?? 'source-over';
}

function compose(stack: Stack, { width, height, whole }: Surface): Surface {
  const compositor = new Compositor(width, height);
  compositor.compose(stack, 0, whole);
  return compositor.picture;
}
