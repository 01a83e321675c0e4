/*
 * Copies a picture, given as a colour lookup, onto a painting in rounds of ever finer strokes. The
 * target is sampled once at half size, and the direction of the strokes is derived from its
 * brightness. Each round blurs the target to suit its brush; from the second round on, the
 * painting is sampled again and places that already match are skipped. Sizes therefore have to
 * come largest first, because a round only sees what the earlier ones left.
 */
import { Chance } from './chance.ts';
import { clamp, tone, type Color } from './color.ts';
import type { Painting, StrokeOptions } from './painting.ts';
import type { Point } from './shapes.ts';

interface RepaintOptions extends Omit<StrokeOptions, 'color' | 'size'> {
  /** Brush sizes, largest first. Smaller brushes only correct what the larger ones missed. */
  readonly sizes: readonly number[];
  /** Maximum length of a stroke, in brush sizes. */
  readonly length?: number;
  /** The colour error, from 0 to 1, that a smaller brush corrects. */
  readonly care?: number;
  /** Random variation of lightness and hue per stroke. */
  readonly vivid?: number;
  /** The angle of the strokes. By default they follow the shapes. */
  readonly direction?: (x: number, y: number) => number | undefined;
  /**
   * Tested only where a stroke starts, so a stroke may still run out of the permitted region.
   */
  readonly where?: (x: number, y: number) => boolean;
  readonly seed?: number;
}

/** The picture to copy, at half its size. */
class Model {
  readonly width: number;
  readonly height: number;
  /**
   * Red, green and blue, each stored row by row with one value per 2 by 2 block of the full
   * picture.
   */
  readonly planes: readonly Float32Array[];

  constructor(width: number, height: number, planes: readonly Float32Array[]) {
    this.width = width;
    this.height = height;
    this.planes = planes;
  }

  /**
   * Samples the middle of each block. With an odd width of 5 there are 3 columns and the last one
   * asks for x = 5, so `look` has to accept positions just past the edge.
   */
  static of(look: (x: number, y: number) => Color, fullWidth: number, fullHeight: number): Model {
    const [width, height] = [Math.ceil(fullWidth / 2), Math.ceil(fullHeight / 2)];
    const planes = [0, 1, 2].map(() => new Float32Array(width * height));
    for (let y = 0, i = 0; y < height; y += 1) {
      for (let x = 0; x < width; x += 1, i += 1) {
        for (const [part, value] of look(x * 2 + 1, y * 2 + 1).entries()) planes[part]![i] = value;
      }
    }
    return new Model(width, height, planes);
  }

  /**
   * Takes the radius in full-size pixels and leaves this model unchanged. Two box blurs in a row
   * weight the centre more than a single one, and the reach is at least 1, so even a tiny radius
   * softens.
   */
  blurred(radius: number): Model {
    const reach = Math.max(1, Math.round(radius / 2));
    return new Model(
      this.width,
      this.height,
      this.planes.map((plane) =>
        blur(blur(plane, this.width, this.height, reach), this.width, this.height, reach),
      ),
    );
  }

  at(x: number, y: number): Color {
    const column = clamp(Math.floor(x / 2), 0, this.width - 1);
    const row = clamp(Math.floor(y / 2), 0, this.height - 1);
    const i = row * this.width + column;
    return [this.planes[0]![i]!, this.planes[1]![i]!, this.planes[2]![i]!];
  }
}

function blur(plane: Float32Array, width: number, height: number, reach: number): Float32Array {
  // One pass blurs along rows or columns, depending on the steps: `step` leads to the next value
  // in a line, `lineStep` to the next line. Positions beyond an end repeat the end value.
  const pass = (from: Float32Array, lines: number, count: number, lineStep: number, step: number) => {
    const to = new Float32Array(from.length);
    for (let line = 0; line < lines; line += 1) {
      const start = line * lineStep;
      const at = (index: number) => from[start + clamp(index, 0, count - 1) * step]!;
      let sum = 0;
      for (let index = -reach; index <= reach; index += 1) sum += at(index);
      for (let index = 0; index < count; index += 1) {
        to[start + index * step] = sum / (2 * reach + 1);
        // Moves the window on by one value, so the cost doesn't grow with the reach. With reach 1
        // and the values 0, 3, 6, the sums are 3, 9 and 15, and the results 1, 3 and 5.
        sum += at(index + reach + 1) - at(index - reach);
      }
    }
    return to;
  };
  return pass(pass(plane, height, width, width, 1), width, height, 1, width);
}

/** Finds the direction along the shapes: the one in which brightness changes least. */
function flowOf(model: Model, radius: number): (x: number, y: number) => number {
  const { width, height, planes } = model.blurred(4);
  const size = width * height;
  const [xx, yy, xy] = [new Float32Array(size), new Float32Array(size), new Float32Array(size)];
  const light = planes[0]!.map((red, i) => 0.35 * red + 0.5 * planes[1]![i]! + 0.15 * planes[2]![i]!);
  // The outermost pixels lack a neighbour and keep a gradient of zero.
  for (let y = 1; y < height - 1; y += 1) {
    for (let x = 1; x < width - 1; x += 1) {
      const i = y * width + x;
      const [across, down] = [light[i + 1]! - light[i - 1]!, light[i + width]! - light[i - width]!];
      xx[i] = across * across;
      yy[i] = down * down;
      xy[i] = across * down;
    }
  }
  // Smooths the products of the gradients, not the gradients themselves: on the two sides of a
  // thin line those point in opposite ways and would cancel out.
  const smooth = (plane: Float32Array) =>
    blur(blur(plane, width, height, Math.ceil(radius / 2)), width, height, Math.ceil(radius / 2));
  const [a, b, c] = [smooth(xx), smooth(yy), smooth(xy)];
  return (x, y) => {
    const i = clamp(Math.floor(y / 2), 0, height - 1) * width + clamp(Math.floor(x / 2), 0, width - 1);
    // The half angle points across the shapes, and the quarter turn makes it run along them. At a
    // vertical edge only `a` is above zero, so the result is π / 2, which is vertical. The angle
    // has no sense of forwards or backwards.
    return 0.5 * Math.atan2(2 * c[i]!, a[i]! - b[i]!) + Math.PI / 2;
  };
}

/**
 * The sum over three channels, so black and white are 3 apart, and the default `care` of 0.12
 * means 0.04 per channel on average.
 */
const apart = (a: Color, b: Color) => Math.abs(a[0] - b[0]) + Math.abs(a[1] - b[1]) + Math.abs(a[2] - b[2]);

/** Copies `look` in brush strokes onto the top layer, from coarse to fine. */
export function repaint(
  painting: Painting,
  look: (x: number, y: number) => Color,
  options: RepaintOptions,
): void {
  const { sizes, length = 5, care = 0.12, vivid = 0.03, direction, where, seed = 1, ...stroke } = options;
  const { width, height } = painting;
  const chance = new Chance(seed);
  const wanted = Model.of(look, width, height);
  const flow = flowOf(wanted, 16);
  for (const [round, size] of sizes.entries()) {
    const goal = wanted.blurred(size / 4);
    // Taken once before the round, so strokes of the same round don't influence which places are
    // skipped. The first round has no such test and covers everything that `where` allows.
    const now = round > 0 ? Model.of(painting.look(), width, height).blurred(size / 5) : undefined;
    const step = size * (round > 0 ? 0.5 : 0.42);
    const places: Point[] = [];
    for (let y = 0; y < height + step; y += step) {
      for (let x = 0; x < width + step; x += step)
        places.push([x + chance.near(step), y + chance.near(step)]);
    }
    // A random order keeps the overlaps of the strokes from showing the rows of the grid.
    for (const [x, y] of chance.shuffle(places)) {
      if (where && !where(x, y)) continue;
      const color = goal.at(x, y);
      if (now && apart(now.at(x, y), color) < care) continue;
      const points: Point[] = [[x, y]];
      let [atX, atY] = [x, y];
      let last = (direction?.(x, y) ?? flow(x, y)) + (chance.part() < 0.5 ? Math.PI : 0);
      const most = length * chance.between(0.6, 1.2);
      // Counts in brush sizes and moves half a size per step, so a `most` of 5 allows ten steps.
      for (let way = 0; way < most; way += 0.5) {
        let angle = direction?.(atX, atY) ?? flow(atX, atY);
        // The flow may flip by half a turn between neighbouring places. Taking the sense closer to
        // the last step keeps the stroke from doubling back.
        if (Math.cos(angle - last) < 0) angle += Math.PI;
        last = angle;
        atX += Math.cos(angle) * size * 0.5;
        atY += Math.sin(angle) * size * 0.5;
        // Ends the stroke where the target no longer has its colour. The first two steps aren't
        // tested, so at the default length small details still get a stroke of some extent.
        if (way > 0.5 && apart(goal.at(atX, atY), color) > care * 1.2) break;
        points.push([atX, atY]);
      }
      const varied = tone(color, chance.near(vivid), 1 + chance.near(vivid * 4), chance.near(vivid * 200));
      // The caller may replace the pressure, but size and colour come last and always win.
      painting.stroke(points, {
        pressure: 1,
        ...stroke,
        size: size * chance.between(0.8, 1.15),
        color: varied,
      });
    }
  }
}
