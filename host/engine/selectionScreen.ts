import { fitCanvas } from './screen.ts';
import type { Selection } from './selection.ts';
import { outlineSelection } from './selectionOutline.ts';
import type { Placement } from '../../src/core/drawing/placement.ts';

/** The length of the dashes in logical pixels, and how often they move. */
const dash = 5;
const intervalMs = 90;
/** Lines with more corners than this aren't animated, since that would slow down strokes. */
const maxCorners = 20_000;
/** The opacity of the shade outside the selection. */
const shade = 0.3;

/** Shows the selection on a canvas above the picture: a moving dashed line, and a shade over the rest. */
export class SelectionScreen {
  readonly #context: OffscreenCanvasRenderingContext2D;
  readonly #viewport: Placement;
  #outline: Path2D | undefined;
  /** The shade over everything that isn't selected. */
  #rest: OffscreenCanvas | undefined;
  #timer: ReturnType<typeof setInterval> | undefined;
  #phase = 0;

  constructor(canvas: OffscreenCanvas, viewport: Placement) {
    this.#context = canvas.getContext('2d')!;
    this.#viewport = viewport;
  }

  show(selection: Selection | undefined, dimsRest: boolean): void {
    clearInterval(this.#timer);
    const loops = selection ? outlineSelection(selection) : [];
    this.#outline = pathOf(loops);
    this.#rest = selection && dimsRest ? restOf(selection) : undefined;
    const corners = loops.reduce((sum, loop) => sum + loop.length / 2, 0);
    if (corners > 0 && corners < maxCorners) {
      this.#timer = setInterval(() => {
        this.#phase = (this.#phase + 1) % (2 * dash);
        requestAnimationFrame(() => this.draw());
      }, intervalMs);
    }
    this.draw();
  }

  draw(): void {
    const context = this.#context;
    const { frame, matrix } = this.#viewport;
    const { pixelRatio } = frame;
    if (!this.#outline) {
      // Frees the memory of an unused canvas.
      if (context.canvas.width > 1) context.canvas.width = context.canvas.height = 1;
      return;
    }
    fitCanvas(context.canvas, frame);
    context.clearRect(0, 0, context.canvas.width, context.canvas.height);
    const [a, b, c, d, e, f] = matrix;
    if (this.#rest) {
      context.setTransform(a, d, b, e, c, f);
      context.drawImage(this.#rest, 0, 0);
      context.resetTransform();
    }
    const path = new Path2D();
    path.addPath(this.#outline, { a, b: d, c: b, d: e, e: c, f });
    context.lineWidth = 1.25 * pixelRatio;
    context.strokeStyle = '#fff';
    context.stroke(path);
    context.strokeStyle = '#000';
    context.setLineDash([dash * pixelRatio, dash * pixelRatio]);
    context.lineDashOffset = -this.#phase * pixelRatio;
    context.stroke(path);
  }

  stop(): void {
    clearInterval(this.#timer);
  }
}

function pathOf(loops: readonly (readonly number[])[]): Path2D | undefined {
  if (loops.length === 0) return undefined;
  const path = new Path2D();
  for (const loop of loops) {
    path.moveTo(loop[0]!, loop[1]!);
    for (let i = 2; i < loop.length; i += 2) path.lineTo(loop[i]!, loop[i + 1]!);
    path.closePath();
  }
  return path;
}

function restOf({ width, height, values }: Selection): OffscreenCanvas {
  const image = new ImageData(width, height);
  const words = new Uint32Array(image.data.buffer);
  const shades = Uint32Array.from({ length: 256 }, (_, value) => ((255 - value) * shade) << 24);
  for (let i = 0; i < values.length; i += 1) words[i] = shades[values[i]!]!;
  const canvas = new OffscreenCanvas(width, height);
  canvas.getContext('2d')!.putImageData(image, 0, 0);
  return canvas;
}
