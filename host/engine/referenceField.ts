import { Compositor } from '../../src/core/pixels/compositor.ts';
import { unite, type Point, type Rect } from '../../src/core/pixels/geometry.ts';
import type { Stack } from '../../src/core/pixels/stack.ts';
import { Surface, tileSize } from '../../src/core/pixels/surface.ts';
import type { Boundary } from './brush/settings.ts';
import { darknessAt, differenceFrom, isThinAt } from './fill.ts';

/**
 * The combined picture of all layers but one. Its tiles are blended when they are needed, and kept for the next
 * strokes.
 */
export class Reference {
  readonly picture: Surface;
  readonly #stack: Stack;
  readonly #compositor: Compositor;
  readonly #key: readonly unknown[];
  readonly #blended = new Set<number>();
  #field: ReferenceField | undefined;

  constructor(stack: Stack, ownId: number) {
    const { width, height } = stack.layers[0]!.surface;
    // A blank layer in its place also hides what is clipped to it.
    const surface = new Surface(width, height);
    const layers = stack.layers.map((layer) => (layer.id === ownId ? { ...layer, surface } : layer));
    this.#stack = { ...stack, layers };
    this.#key = keyOf(stack, ownId);
    this.#compositor = new Compositor(width, height);
    this.picture = this.#compositor.picture;
  }

  isFor(stack: Stack, ownId: number): boolean {
    const key = keyOf(stack, ownId);
    return key.length === this.#key.length && key.every((part, i) => part === this.#key[i]);
  }

  blend(tile: number): void {
    if (this.#blended.has(tile)) return;
    this.#blended.add(tile);
    this.#compositor.compose(this.#stack, 0, this.picture.tileRect(tile));
  }

  /** The field around a place. Strokes in the same field share it. */
  fieldAt(x: number, y: number, boundary: Boundary): ReferenceField {
    const start = Math.floor(y) * this.picture.width + Math.floor(x);
    if (!this.#field?.isFor(start, boundary)) this.#field = new ReferenceField(this, start, boundary);
    return this.#field;
  }

  /** Whether a place is darker than its surroundings on two opposite sides. */
  isOnLine(x: number, y: number, tolerance: number): boolean {
    const { picture } = this;
    const near = Math.max(8, Math.ceil(Math.max(picture.width, picture.height) / 100));
    const around = { left: x - near, top: y - near, width: 2 * near + 1, height: 2 * near + 1 };
    for (const tile of picture.tilesIn(around)) this.blend(tile);
    const lightest = darknessAt(picture, x, y) - tolerance;
    return isThinAt(x, y, near, (besideX, besideY) => darknessAt(picture, besideX, besideY) < lightest);
  }
}

function keyOf({ background, layers }: Stack, ownId: number): unknown[] {
  const others = layers.flatMap((layer) => (layer.id === ownId ? ownId : [layer, layer.surface.version]));
  return [background, ...others];
}

const [unknown, allowed] = [255, 254];
const [inside, line] = [1, 2];

/**
 * The area of similar colour in which a stroke began, and which it must not leave. It is explored tile by tile while
 * the stroke is drawn, so that the first dot needn't wait.
 */
export class ReferenceField {
  /** 0 where the stroke must not paint. */
  readonly mask: Uint8Array;
  isDone = false;
  readonly #reference: Reference;
  readonly #boundary: Boundary;
  readonly #startColor: number;
  readonly #difference: (word: number) => number;
  readonly #seen: Uint8Array;
  readonly #explored = new Set<number>();
  /** Tiles to explore, with the pixels where the area enters them. */
  readonly #queue = new Map<number, number[]>();

  constructor(reference: Reference, start: number, boundary: Boundary) {
    const { picture } = reference;
    this.#reference = reference;
    this.#boundary = boundary;
    this.mask = new Uint8Array(picture.width * picture.height).fill(unknown);
    this.#seen = new Uint8Array(this.mask.length);
    reference.blend(this.#enter(start));
    this.#startColor = picture.words[start]!;
    this.#difference = differenceFrom(this.#startColor);
  }

  isFor(start: number, { tolerance, edge }: Boundary): boolean {
    const isSame = tolerance === this.#boundary.tolerance && edge === this.#boundary.edge;
    return (
      isSame && this.#seen[start] === inside && this.#reference.picture.words[start] === this.#startColor
    );
  }

  /** Notes where the area enters a tile, and returns the tile. */
  #enter(pixel: number): number {
    const { width } = this.#reference.picture;
    const row = Math.floor(Math.floor(pixel / width) / tileSize);
    const tile = row * Math.ceil(width / tileSize) + Math.floor((pixel % width) / tileSize);
    if (this.#seen[pixel] !== 0) return tile;
    const entries = this.#queue.get(tile);
    if (entries) entries.push(pixel);
    else this.#queue.set(tile, [pixel]);
    return tile;
  }

  /** Explores one more tile, close to a place if possible. Returns where the mask has changed. */
  explore(near: Point): Rect {
    const { picture } = this.#reference;
    const tile = this.#nextTile(near);
    if (tile === undefined) {
      for (let other = 0; other < picture.tileCount; other += 1) this.#close(other);
      this.isDone = true;
      return picture.whole;
    }
    const open = this.#queue.get(tile)!;
    this.#queue.delete(tile);
    this.#reference.blend(tile);
    this.#close(tile);
    const { left, top, width, height } = picture.tileRect(tile);
    const seen = this.#seen;
    const isNew = (pixel: number) => seen[pixel] === 0 && this.#isInside(pixel);
    while (open.length > 0) {
      const start = open.pop()!;
      if (!isNew(start)) continue;
      // A whole row of pixels at a time.
      const y = Math.floor(start / picture.width);
      const rowStart = y * picture.width + left;
      const rowEnd = rowStart + width;
      let [from, to] = [start, start + 1];
      while (from > rowStart && isNew(from - 1)) from -= 1;
      while (to < rowEnd && isNew(to)) to += 1;
      seen.fill(inside, from, to);
      this.mask.fill(allowed, from, to);
      if (from === rowStart && left > 0) this.#enter(from - 1);
      if (to === rowEnd && left + width < picture.width) this.#enter(to);
      for (const nextY of [y - 1, y + 1]) {
        if (nextY < 0 || nextY >= picture.height) continue;
        const isHere = nextY >= top && nextY < top + height;
        const step = (nextY - y) * picture.width;
        let isRun = false;
        for (let i = from + step; i < to + step; i += 1) {
          if (!isHere) this.#enter(i);
          else if (!isNew(i)) isRun = false;
          else if (!isRun) {
            open.push(i);
            isRun = true;
          }
        }
      }
    }
    return this.#closeBeside(tile);
  }

  /** Closes the tiles beside an explored one that the area doesn't enter from there. Returns where the mask has changed. */
  #closeBeside(tile: number): Rect {
    const { picture } = this.#reference;
    const { left, top, width, height } = picture.tileRect(tile);
    const { edge } = this.#boundary;
    let changed = { left: left - edge, top: top - edge, width: width + 2 * edge, height: height + 2 * edge };
    const beside = [
      [left - 1, top],
      [left + width, top],
      [left, top - 1],
      [left, top + height],
    ] as const;
    for (const [x, y] of beside) {
      const [other] = picture.tilesIn({ left: x, top: y, width: 1, height: 1 });
      if (other === undefined || this.#explored.has(other) || this.#queue.has(other)) continue;
      this.#close(other);
      changed = unite(changed, picture.tileRect(other))!;
    }
    return changed;
  }

  #nextTile({ x, y }: Point): number | undefined {
    const { picture } = this.#reference;
    let [next, shortest]: [number | undefined, number] = [undefined, Infinity];
    for (const tile of this.#queue.keys()) {
      const { left, top, width, height } = picture.tileRect(tile);
      const far = Math.hypot(left + width / 2 - x, top + height / 2 - y);
      if (far < shortest) [next, shortest] = [tile, far];
    }
    return next;
  }

  #isInside(pixel: number): boolean {
    if (this.#difference(this.#reference.picture.words[pixel]!) <= this.#boundary.tolerance) return true;
    this.#seen[pixel] = line;
    this.#allowAround(pixel);
    return false;
  }

  /** From now on, the tile may only get paint where that is known to be allowed. It can still be explored. */
  #close(tile: number): void {
    if (this.#explored.has(tile)) return;
    this.#explored.add(tile);
    const { picture } = this.#reference;
    const { left, top, width, height } = picture.tileRect(tile);
    for (let y = top; y < top + height; y += 1) {
      const end = y * picture.width + left + width;
      for (let i = end - width; i < end; i += 1) if (this.mask[i] === unknown) this.mask[i] = 0;
    }
  }

  /** Strokes may run a little over the lines around the area. */
  #allowAround(pixel: number): void {
    const { width, height } = this.#reference.picture;
    const reach = this.#boundary.edge - 1;
    const x = pixel % width;
    const y = Math.floor(pixel / width);
    for (let row = Math.max(0, y - reach); row <= Math.min(height - 1, y + reach); row += 1) {
      const start = row * width;
      this.mask.fill(allowed, start + Math.max(0, x - reach), start + Math.min(width, x + reach + 1));
    }
  }

  /** Explores until all of a stroke's surroundings are known. Returns where the mask has changed. */
  finish(drawn: Rect): Rect | undefined {
    const middle = { x: drawn.left + drawn.width / 2, y: drawn.top + drawn.height / 2 };
    let changed: Rect | undefined;
    for (let count = 0; !this.isDone; count += 1) {
      if (count % 16 === 0 && this.#isAllowed(drawn)) break;
      changed = unite(changed, this.explore(middle));
    }
    return changed;
  }

  #isAllowed({ left, top, width, height }: Rect): boolean {
    for (let y = top; y < top + height; y += 1) {
      const end = y * this.#reference.picture.width + left + width;
      for (let i = end - width; i < end; i += 1) if (this.mask[i] !== allowed) return false;
    }
    return true;
  }
}
