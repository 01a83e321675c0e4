import { Compositor } from '../../src/core/pixels/compositor.ts';
import { unite, type Rect } from '../../src/core/pixels/geometry.ts';
import type { Stack } from '../../src/core/pixels/stack.ts';
import { Surface, tileSize } from '../../src/core/pixels/surface.ts';
import type { Boundary } from './brush/settings.ts';
import { darknessAt, differenceFrom } from './fill.ts';

/** What all layers but one show. Its tiles are blended when they are needed, and kept for the next strokes. */
export class Reference {
  readonly picture: Surface;
  readonly #stack: Stack;
  readonly #compositor: Compositor;
  readonly #key: readonly unknown[];
  readonly #blended = new Set<number>();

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

  /** Whether a place is darker than what is close by on two opposite sides. */
  isOnLine(x: number, y: number, tolerance: number): boolean {
    const { picture } = this;
    const near = Math.max(8, Math.ceil(Math.max(picture.width, picture.height) / 100));
    const around = { left: x - near, top: y - near, width: 2 * near + 1, height: 2 * near + 1 };
    for (const tile of picture.tilesIn(around)) this.blend(tile);
    const lightest = darknessAt(picture, x, y) - tolerance;
    const isLighter = (dx: number, dy: number) => {
      for (let far = 1; far <= near; far += 1)
        if (darknessAt(picture, x + dx * far, y + dy * far) < lightest) return true;
      return false;
    };
    const directions = [
      [1, 0],
      [0, 1],
      [0.7, 0.7],
      [0.7, -0.7],
    ] as const;
    return directions.some(([dx, dy]) => isLighter(dx, dy) && isLighter(-dx, -dy));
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
  readonly #difference: (word: number) => number;
  readonly #seen: Uint8Array;
  readonly #explored = new Set<number>();
  /** Tiles to explore, with the pixels where the area enters them. */
  readonly #queue = new Map<number, number[]>();

  constructor(reference: Reference, x: number, y: number, boundary: Boundary) {
    const { picture } = reference;
    this.#reference = reference;
    this.#boundary = boundary;
    this.mask = new Uint8Array(picture.width * picture.height).fill(unknown);
    this.#seen = new Uint8Array(this.mask.length);
    const start = Math.floor(y) * picture.width + Math.floor(x);
    reference.blend(this.#enter(start));
    this.#difference = differenceFrom(picture.words[start]!);
  }

  /** Notes where the area enters a tile, and returns the tile. */
  #enter(pixel: number): number {
    const { width } = this.#reference.picture;
    const row = Math.floor(Math.floor(pixel / width) / tileSize);
    const tile = row * Math.ceil(width / tileSize) + Math.floor((pixel % width) / tileSize);
    const entries = this.#queue.get(tile);
    if (entries) entries.push(pixel);
    else this.#queue.set(tile, [pixel]);
    return tile;
  }

  /** Explores one more tile. Returns where the mask has changed. */
  explore(): Rect {
    const { picture } = this.#reference;
    const [next] = this.#queue;
    if (!next) {
      for (let tile = 0; tile < picture.tileCount; tile += 1) this.#close(tile);
      this.isDone = true;
      return picture.whole;
    }
    const [tile, open] = next;
    this.#queue.delete(tile);
    this.#reference.blend(tile);
    this.#close(tile);
    const { left, top, width, height } = picture.tileRect(tile);
    const seen = this.#seen;
    while (open.length > 0) {
      const i = open.pop()!;
      if (seen[i] !== 0) continue;
      if (this.#difference(picture.words[i]!) > this.#boundary.tolerance) {
        seen[i] = line;
        this.#allowAround(i);
        continue;
      }
      seen[i] = inside;
      this.mask[i] = allowed;
      const x = i % picture.width;
      const y = Math.floor(i / picture.width);
      const look = (other: number, isHere: boolean) => {
        if (seen[other] !== 0) return;
        if (isHere) open.push(other);
        else this.#enter(other);
      };
      if (x > 0) look(i - 1, x > left);
      if (x < picture.width - 1) look(i + 1, x < left + width - 1);
      if (y > 0) look(i - picture.width, y > top);
      if (y < picture.height - 1) look(i + picture.width, y < top + height - 1);
    }
    const { edge } = this.#boundary;
    return { left: left - edge, top: top - edge, width: width + 2 * edge, height: height + 2 * edge };
  }

  /** From now on, the tile may only get paint where that is known to be allowed. */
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
    let changed: Rect | undefined;
    for (let count = 0; !this.isDone; count += 1) {
      if (count % 16 === 0 && this.#isAllowed(drawn)) break;
      changed = unite(changed, this.explore());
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
