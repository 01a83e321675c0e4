/**
 * The paint of a stroke, in tiles. A tile consists of several planes of numbers: first the amount of paint per pixel,
 * then any other data that the stroke needs.
 *
 * The end of a stroke is redrawn many times while the pen moves, so a plane can return to an earlier state: after
 * `mark`, it keeps a copy of each tile that changes.
 */
export const tileSide = 128;
export const tileArea = tileSide * tileSide;

/** Memory of earlier strokes, to be reused, since the first write to new memory is slow. */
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

  /** Returns a tile for writing. */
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

  /** Reverts everything since the last mark. */
  undo(): void {
    for (const [index, copy] of this.marks.pop() ?? []) {
      this.give(this.tiles[index]);
      this.tiles[index] = copy;
    }
  }

  /** Drops the oldest mark. */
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
