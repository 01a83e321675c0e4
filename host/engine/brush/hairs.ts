import { randomAt } from './random.ts';

/** The hairs of a brush side by side, some longer than others: short ones lose touch with the paper first. */
export class Hairs {
  private readonly seed: number;
  private readonly count: number;
  private readonly brushSize: number;
  /** After how many pixels a hair may have found paint, or lost it. */
  private readonly stretch: number;
  /** How much paint each of them leaves now. */
  private readonly paint: Float32Array;
  private isParted = false;

  constructor(brushSize: number, seed: number) {
    this.seed = seed;
    this.brushSize = brushSize;
    this.count = Math.round(Math.min(90, Math.max(5, brushSize / 2.2)));
    this.stretch = 30 + brushSize * 2;
    // One more at each end, for those who look between two.
    this.paint = new Float32Array(this.count + 2);
  }

  /** How dry the brush is so far along its way; at 0 it leaves no gap. It comes down full. */
  part(wanted: number, way: number): void {
    const dryness = wanted * Math.min(1, way / this.brushSize);
    this.isParted = dryness > 0.02;
    if (!this.isParted) return;
    const { seed, count, paint, stretch } = this;
    for (let hair = 0; hair < count + 2; hair++) {
      // Each changes at places of its own.
      const place = way / stretch + randomAt(hair, 0, seed) * 7;
      const step = Math.floor(place);
      const now = randomAt(hair, step + 1, seed);
      const length = now + (randomAt(hair, step + 2, seed) - now) * (place - step);
      const reach = 0.55 * randomAt(hair, 0, ~seed) + 0.45 * length;
      paint[hair] = Math.min(1, Math.max(0, (reach - 0.1 - dryness * 0.75) * 6 + 0.5));
    }
  }

  /** Takes the paint away between the hairs along a row of pixels. */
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
