import { intersect, unite, type Point, type Rect } from '../../src/core/pixels/geometry.ts';
import { invert } from '../../src/core/pixels/matrix.ts';
import { Region, type Surface } from '../../src/core/pixels/surface.ts';
import type { MovingPicture } from './moving.ts';
import type { Frame, Placement } from '../../src/core/drawing/placement.ts';
import { shrinkPart } from './shrink.ts';
import { transformedRect } from './warp.ts';

/** In logical pixels. */
const squareSize = 10;

function twoSquares(): OffscreenCanvas {
  const canvas = new OffscreenCanvas(2, 2);
  const context = canvas.getContext('2d')!;
  context.fillStyle = '#e9e9e9';
  context.fillRect(0, 0, 2, 2);
  context.fillStyle = '#d5d5d5';
  context.fillRect(0, 0, 1, 1);
  context.fillRect(1, 1, 1, 1);
  return canvas;
}

/** Draws the picture on a canvas of the page. */
export class Screen {
  readonly #context: OffscreenCanvasRenderingContext2D;
  readonly #picture: Surface;
  readonly #viewport: Placement;
  /** The background is hidden, so the picture may be transparent. */
  isClear = false;
  /** A copy of the picture that the browser can draw. It is halved at low zoom. */
  #mirror: OffscreenCanvasRenderingContext2D | undefined;
  #level = 0;
  /** Parts that `showAtOnce` has shown, but which the mirror lacks. */
  readonly #unmirrored: Region;
  /** Brings parts to the screen between frames. */
  readonly #ferry = new OffscreenCanvas(1, 1).getContext('2d')!;
  #squares: CanvasPattern | undefined;

  constructor(canvas: OffscreenCanvas, picture: Surface, viewport: Placement) {
    this.#context = canvas.getContext('2d')!;
    this.#picture = picture;
    this.#viewport = viewport;
    this.#unmirrored = new Region(picture);
  }

  get canvas(): OffscreenCanvas {
    return this.#context.canvas;
  }

  /** Call this if the browser may have cleared its canvases. */
  renew(): void {
    this.#mirror = undefined;
    this.#squares = undefined;
  }

  /** Call this when the view has changed. */
  showAll(): void {
    const { canvas } = this.#context;
    fitCanvas(canvas, this.#viewport.frame);
    const level = Math.max(0, Math.floor(-Math.log2(this.#viewport.zoom)));
    if (!this.#mirror || level !== this.#level) {
      const scale = 2 ** level;
      const picture = this.#picture;
      this.#level = level;
      this.#mirror = new OffscreenCanvas(
        Math.ceil(picture.width / scale),
        Math.ceil(picture.height / scale),
      ).getContext('2d')!;
      for (let tile = 0; tile < picture.tileCount; tile += 1)
        if (!picture.isBlank(tile)) this.#unmirrored.add(picture.tileRect(tile));
    }
    this.#updateMirror();
    this.#draw([{ left: 0, top: 0, width: canvas.width, height: canvas.height }]);
  }

  /** Replaces the picture until it is shown again. */
  showMoving(moving: MovingPicture): void {
    fitCanvas(this.#context.canvas, this.#viewport.frame);
    moving.draw(this.#context, this.#viewport);
    if (this.isClear) this.#layUnder();
  }

  /** Updates parts of the picture. Call this in an animation frame: at other times, the browser copies the mirror. */
  show(parts: readonly Rect[]): void {
    if (!this.#mirror) return;
    for (const part of parts) this.#unmirrored.add(part);
    this.#updateMirror();
    this.#draw(parts.map((part) => this.#areaOf(part)));
  }

  /** Updates parts of the picture at any time. Best for small parts. */
  showAtOnce(parts: readonly Rect[]): void {
    if (!this.#mirror) return;
    for (const part of parts) this.#unmirrored.add(part);
    const { canvas } = this.#context;
    const all = parts.reduce<Rect | undefined>(unite, undefined);
    const area =
      all && intersect(this.#areaOf(all), { left: 0, top: 0, width: canvas.width, height: canvas.height });
    if (!area) return;
    // A rotated area needs more of the picture than what has changed, and smoothing needs the pixels around it.
    const scale = 2 ** this.#level;
    const { left, top, width, height } = transformedRect(invert(this.#viewport.matrix)!, area);
    const [x, y] = [Math.floor(left / scale) - 1, Math.floor(top / scale) - 1];
    const [right, bottom] = [Math.ceil((left + width) / scale) + 1, Math.ceil((top + height) / scale) + 1];
    const source = intersect(
      { left: x * scale, top: y * scale, width: (right - x) * scale, height: (bottom - y) * scale },
      this.#picture.whole,
    );
    if (!source) return;
    const origin = { x: source.left / scale, y: source.top / scale };
    const ferry = this.#ferry.canvas;
    // This also clears it.
    ferry.width = Math.ceil(source.width / scale);
    ferry.height = Math.ceil(source.height / scale);
    this.#reflect(source, this.#ferry, origin);
    this.#draw([area], ferry, origin);
  }

  /** The area of the screen that shows this part. Smoothing affects one more pixel around it. */
  #areaOf(part: Rect): Rect {
    const { matrix, zoom } = this.#viewport;
    const reach = Math.ceil(Math.max(1, zoom)) + 1;
    const { left, top, width, height } = transformedRect(matrix, part);
    return { left: left - reach, top: top - reach, width: width + 2 * reach, height: height + 2 * reach };
  }

  #updateMirror(): void {
    for (const part of this.#unmirrored.take()) this.#reflect(part, this.#mirror!);
  }

  /** Copies a part of the picture to a canvas that begins at `origin`, in pixels of the mirror. */
  #reflect(part: Rect, target: OffscreenCanvasRenderingContext2D, { x, y }: Point = { x: 0, y: 0 }): void {
    const picture = this.#picture;
    if (this.#level === 0) {
      const image = new ImageData(picture.data, picture.width, picture.height);
      target.putImageData(image, -x, -y, part.left, part.top, part.width, part.height);
      return;
    }
    const { rect, pixels } = shrinkPart(picture, part, this.#level);
    const image = new ImageData(new Uint8ClampedArray(pixels.buffer), rect.width, rect.height);
    target.putImageData(image, rect.left - x, rect.top - y);
  }

  #draw(areas: readonly Rect[], image = this.#mirror!.canvas, { x, y }: Point = { x: 0, y: 0 }): void {
    const context = this.#context;
    const [a, b, c, d, e, f] = this.#viewport.matrix;
    const scale = 2 ** this.#level;
    context.save();
    context.beginPath();
    for (const { left, top, width, height } of areas) context.rect(left, top, width, height);
    context.clip();
    context.clearRect(0, 0, context.canvas.width, context.canvas.height);
    context.setTransform(a * scale, d * scale, b * scale, e * scale, c, f);
    context.imageSmoothingEnabled = this.#viewport.isSmooth;
    context.drawImage(image, x, y);
    if (this.isClear) this.#layUnder();
    context.restore();
  }

  /** Draws a checkerboard, so that a transparent document can be told from its surroundings. */
  #layUnder(): void {
    const context = this.#context;
    const { matrix, zoom, frame } = this.#viewport;
    const [a, b, c, d, e, f] = matrix;
    this.#squares ??= context.createPattern(twoSquares(), 'repeat')!;
    const size = (frame.pixelRatio * squareSize) / zoom;
    this.#squares.setTransform(new DOMMatrix().scale(size));
    context.save();
    context.setTransform(a, d, b, e, c, f);
    context.imageSmoothingEnabled = false;
    context.globalCompositeOperation = 'destination-over';
    context.fillStyle = this.#squares;
    context.fillRect(0, 0, this.#picture.width, this.#picture.height);
    context.restore();
  }
}

/** Sets the canvas size to match the device's pixels. */
export function fitCanvas(canvas: OffscreenCanvas, { width, height, pixelRatio }: Frame): void {
  const [wide, high] = [Math.round(width * pixelRatio), Math.round(height * pixelRatio)];
  if (canvas.width !== wide) canvas.width = wide;
  if (canvas.height !== high) canvas.height = high;
}
