import type { Pixels } from '../../../src/core/pixels/geometry.ts';
import { wordsOf } from '../../../src/core/pixels/surface.ts';
import type { Wetness } from './settings.ts';
import { tileArea, tileSide, type Plane } from './plane.ts';

/** The brush carries a grid of colours, with this many per side. */
const side = 20;

/**
 * The colour that a wet brush picks up from the layer and leaves elsewhere. For each pixel, the plane stores how far it
 * is covered, then premultiplied red, green, blue and alpha.
 */
export class WetPaint {
  /** Premultiplied red, green, blue and alpha. */
  carried = new Float32Array(side * side * 4);
  isLoaded = false;

  private readonly wetness: Wetness;
  private readonly under: Pixels;
  private readonly plane: Plane;
  /** Copies of the layer's old tiles, since the layer changes during the stroke. */
  private readonly oldTiles: (Uint32Array | undefined)[] = [];
  private readonly color = new Float32Array(4);

  constructor(wetness: Wetness, under: Pixels, plane: Plane) {
    this.wetness = wetness;
    this.under = under;
    this.plane = plane;
  }

  /** Picks up the colour under a dab. `moved` is the distance since the last one, in brush sizes. */
  pickUp(x: number, y: number, size: number, moved: number): void {
    const { smudgeLength, smudgeBlur, stretch } = this.wetness;
    const reach = smudgeLength * (0.1 + 0.9 * stretch);
    const keep = this.isLoaded && reach > 0 ? Math.exp(-moved / reach) : 0;
    const { carried, color } = this;
    const mean = [0, 0, 0, 0];
    for (let row = 0; row < side; row++) {
      for (let column = 0; column < side; column++) {
        const at = (row * side + column) * 4;
        this.look(x + ((column + 0.5) / side - 0.5) * size, y + ((row + 0.5) / side - 0.5) * size);
        for (let part = 0; part < 4; part++) {
          carried[at + part] = color[part]! + (carried[at + part]! - color[part]!) * keep;
          mean[part]! += carried[at + part]! / (side * side);
        }
      }
    }
    const blur = smudgeBlur * Math.min(1, moved * 4);
    for (let at = 0; at < carried.length; at++) carried[at]! += (mean[at & 3]! - carried[at]!) * blur;
    this.isLoaded = true;
  }

  /** Reads the layer's current colour at a place into `color`. */
  private look(x: number, y: number): void {
    const { color, under, plane } = this;
    const column = Math.floor(x);
    const row = Math.floor(y);
    if (column < 0 || row < 0 || column >= under.width || row >= under.height) return void color.fill(0);
    const index = Math.floor(row / tileSide) * plane.columns + Math.floor(column / tileSide);
    const place = (row % tileSide) * tileSide + (column % tileSide);
    const tile = plane.tiles[index];
    const oldTile = this.oldTiles[index];
    const at = (row * under.width + column) * 4;
    const { data } = under;
    const word = oldTile
      ? oldTile[place]!
      : data[at]! | (data[at + 1]! << 8) | (data[at + 2]! << 16) | (data[at + 3]! << 24);
    const alpha = (word >>> 24) / 255;
    const rest = tile ? 1 - tile[place]! : 1;
    color[0] = (word & 255) * alpha * rest;
    color[1] = ((word >>> 8) & 255) * alpha * rest;
    color[2] = ((word >>> 16) & 255) * alpha * rest;
    color[3] = alpha * rest;
    if (tile) for (let part = 0; part < 4; part++) color[part]! += tile[place + (part + 1) * tileArea]!;
  }

  /** Call this before a stroke first changes a tile. */
  keepOldTile(index: number): void {
    if (this.oldTiles[index]) return;
    const { under, plane } = this;
    const words = wordsOf(under);
    const left = (index % plane.columns) * tileSide;
    const top = Math.floor(index / plane.columns) * tileSide;
    const tile = new Uint32Array(tileArea);
    const width = Math.min(tileSide, under.width - left);
    for (let row = 0; row < tileSide && top + row < under.height; row++) {
      const start = (top + row) * under.width + left;
      tile.set(words.subarray(start, start + width), row * tileSide);
    }
    this.oldTiles[index] = tile;
  }

  /**
   * Paints a row with the picked-up colour, and fresh pigment over it. The last part of `paint` is its alpha, 1.
   * `awayX` and `awayY` are the offset of the row's first pixel from the centre of the dab.
   */
  leave(
    tile: Float32Array,
    start: number,
    count: number,
    shape: Float32Array,
    awayX: number,
    awayY: number,
    size: number,
    smear: number,
    pigment: number,
    paint: Float32Array,
  ): void {
    const { carried } = this;
    const placeY = inside((awayY / size + 0.5) * side - 0.5);
    const top = Math.floor(placeY);
    const partY = placeY - top;
    for (let index = 0; index < count; index++) {
      const pushed = shape[index]! * smear;
      const fresh = shape[index]! * pigment;
      if (pushed + fresh < 0.001) continue;
      const placeX = inside(((awayX + index) / size + 0.5) * side - 0.5);
      const left = Math.floor(placeX);
      const partX = placeX - left;
      let from = (top * side + left) * 4;
      let at = start + index;
      const rest = (1 - pushed) * (1 - fresh);
      tile[at] = 1 - (1 - tile[at]!) * rest;
      for (let part = 0; part < 4; part++, from++) {
        const upper = carried[from]! + (carried[from + 4]! - carried[from]!) * partX;
        const below = from + side * 4;
        const lower = carried[below]! + (carried[below + 4]! - carried[below]!) * partX;
        const smeared = (upper + (lower - upper) * partY) * pushed * (1 - fresh);
        at += tileArea;
        tile[at] = tile[at]! * rest + smeared + paint[part]! * fresh;
      }
    }
  }
}

/** Clamps a place to the centres of the outermost cells. */
const inside = (place: number) => Math.min(side - 1.001, Math.max(0, place));
