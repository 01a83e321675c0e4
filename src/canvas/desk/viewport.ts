import { Controller } from '../../core/state.ts';
import type { DrawingEngine } from './engine.ts';

export interface Viewport {
  /** Logical pixels for each pixel of the document. */
  readonly scale: number;
  /** Pixels of the device for each pixel of the document. */
  readonly zoom: number;
  /** In degrees, clockwise. */
  readonly angle: number;
}

/** How the person sees the document right now; nothing before it is shown. */
export class ViewportController extends Controller<Viewport | undefined> {
  readonly #engine: DrawingEngine;

  constructor(engine: DrawingEngine) {
    super();
    this.#engine = engine;
  }

  override build(): undefined {
    this.ref.onDispose(
      this.#engine.onEvent(({ type, data }) => {
        if (type !== 'viewportMatrixChanged') return;
        const [a = 1, b = 0] = data.matrix;
        const zoom = Math.hypot(a, b);
        this.state = { zoom, scale: zoom / data.pixelScale, angle: (Math.atan2(b, a) * 180) / Math.PI };
      }),
    );
  }
}
