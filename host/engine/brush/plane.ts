/**
 * Paint on a document, kept in tiles where there is any. A tile holds one plane of numbers after another: first how
 * much paint lies on each pixel, then what else the stroke needs to know of it.
 *
 * The end of a stroke is drawn again and again while the pen moves on, so a plane can go back to an earlier state:
 * after `mark` it keeps each tile as it was when it is first touched.
 */
export const tileSide = 128;
export const tileArea = tileSide * tileSide;

/** Fresh memory is slow when it is first written to, so strokes hand theirs on. */
const spare = new Map<number, Float32Array[]>();

export class Plane {
  readonly columns: number;
  readonly tiles: (Float32Array | undefined)[];
  private readonly depth: number;
  private readonly marks: Map<number, Float32Array | undefined>[] = [];

  constructor(width: number, height: number, depth: number) {
    this.columns = Math.ceil(width / tileSide);
    this.tiles = Array.from({ length: this.columns * Math.ceil(height / tileSide) });
    this.depth = depth;
  }

  /** The tile to write to. */
  touch(index: number): Float32Array {
    const tile = this.tiles[index];
    const kept = this.marks.at(-1);
    if (kept && !kept.has(index)) {
      const copy = tile && this.take();
      copy?.set(tile!);
      kept.set(index, copy);
    }
    if (tile) return tile;
    const fresh = this.take();
    fresh.fill(0);
    this.tiles[index] = fresh;
    return fresh;
  }

  mark(): void {
    this.marks.push(new Map());
  }

  /** Takes back everything since the last mark. */
  undo(): void {
    for (const [index, copy] of this.marks.pop() ?? []) {
      this.give(this.tiles[index]);
      this.tiles[index] = copy;
    }
  }

  /** Gives up the oldest mark. */
  forget(): void {
    for (const copy of this.marks.shift()?.values() ?? []) this.give(copy);
  }

  release(): void {
    while (this.marks.length) this.forget();
    for (const tile of this.tiles) this.give(tile);
    this.tiles.fill(undefined);
  }

  private take(): Float32Array {
    return spare.get(this.depth)?.pop() ?? new Float32Array(tileArea * this.depth);
  }

  private give(tile: Float32Array | undefined): void {
    if (!tile) return;
    const list = spare.get(this.depth) ?? [];
    spare.set(this.depth, list);
    if (list.length < 64) list.push(tile);
  }
}
