import { randomAt } from './random.ts';

/** The hairs across the width of a brush. Short ones lose contact with the paper first. */
export class Hairs {
  private readonly seed: number;
  private readonly count: number;
  private readonly brushSize: number;
  /** A hair can gain or lose paint after this many pixels. */
  private readonly stretch: number;
  /** How much paint each hair leaves at the moment. */
  private readonly paint: Float32Array;
  private isParted = false;

  constructor(brushSize: number, seed: number) {
    this.seed = seed;
    this.brushSize = brushSize;
    this.count = Math.round(Math.min(90, Math.max(5, brushSize / 2.2)));
    this.stretch = 30 + brushSize * 2;
    // One more at each end, for interpolation.
    this.paint = new Float32Array(this.count + 2);
  }

  /** Updates the hairs. `wanted` is the dryness; at 0 there are no gaps. A stroke starts with a full brush. */
  part(wanted: number, way: number): void {
    const dryness = wanted * Math.min(1, way / this.brushSize);
    this.isParted = dryness > 0.02;
    if (!this.isParted) return;
    const { seed, count, paint, stretch } = this;
    for (let hair = 0; hair < count + 2; hair++) {
      // Each hair changes at different places.
      const place = way / stretch + randomAt(hair, 0, seed) * 7;
      const step = Math.floor(place);
      const now = randomAt(hair, step + 1, seed);
      const length = now + (randomAt(hair, step + 2, seed) - now) * (place - step);
      const reach = 0.55 * randomAt(hair, 0, ~seed) + 0.45 * length;
      paint[hair] = Math.min(1, Math.max(0, (reach - 0.1 - dryness * 0.75) * 6 + 0.5));
    }
  }

  /** Removes the paint between the hairs from a row of pixels. */
  comb(row: Float32Array, count: number, awayX: number, awayY: number, angle: number, reach: number): void {
    if (!this.isParted) return;
    const { paint } = this;
    const scale = this.count / (2 * reach);
    const along = -Math.sin(angle) * scale;
    let place = awayX * along + awayY * Math.cos(angle) * scale + (this.count + 1) / 2;
    for (let index = 0; index < count; index++) {
      const within = Math.min(this.count + 0.999, Math.max(0, place));
      const hair = within | 0;
      row[index]! *= paint[hair]! + (paint[hair + 1]! - paint[hair]!) * (within - hair);
      place += along;
    }
  }
}
