import type { Point } from '../../core/pixels/geometry.ts';
import { Controller } from '../../core/state.ts';
import type { DrawingEngine, ViewportMatrix } from '../../core/drawing/engine.ts';

/** The document's current position, scale and rotation on the screen. */
export class Viewport {
  /** Logical pixels per document pixel. */
  readonly scale: number;
  /** Device pixels per document pixel. */
  readonly zoom: number;
  /** In degrees, clockwise. */
  readonly angle: number;
  /** In the order of CSS and SVG. It maps document pixels to logical pixels of the view. */
  readonly matrix: readonly [number, number, number, number, number, number];

  constructor({ matrix, pixelScale }: ViewportMatrix) {
    const part = (i: number) => matrix[i]! / pixelScale;
    const [a, b] = [part(0), part(1)];
    this.matrix = [a, b, part(4), part(5), part(12), part(13)];
    this.scale = Math.hypot(a, b);
    this.zoom = this.scale * pixelScale;
    this.angle = (Math.atan2(b, a) * 180) / Math.PI;
  }

  toScreen({ x, y }: Point): Point {
    const [a, b, c, d, left, top] = this.matrix;
    return { x: a * x + c * y + left, y: b * x + d * y + top };
  }

  toDocument({ x, y }: Point): Point {
    const [a, b, c, d, left, top] = this.matrix;
    const determinant = a * d - b * c;
    const [u, v] = [x - left, y - top];
    return { x: (d * u - c * v) / determinant, y: (a * v - b * u) / determinant };
  }
}

/** Undefined until the document is shown. */
export class ViewportController extends Controller<Viewport | undefined> {
  readonly #engine: DrawingEngine;

  constructor(engine: DrawingEngine) {
    super();
    this.#engine = engine;
  }

  override build(): undefined {
    this.ref.onDispose(
      this.#engine.onEvent(({ type, data }) => {
        if (type === 'viewportMatrixChanged') this.state = new Viewport(data);
      }),
    );
  }
}
