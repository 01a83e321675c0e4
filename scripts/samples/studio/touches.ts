/*
 * Builds textures and soft effects out of single brush strokes: leaves, hairs, washes, hatching
 * and glows. Each function works out the points, colour and pressure of its strokes and hands them
 * to the painting, so they land on its top layer and within its current selection. Nothing is kept
 * between calls except the state of the random source that the caller passes in. Calling in a
 * different order therefore changes the details, though a wash or a glow uses no such source.
 */
import { fractalNoise, type Chance } from './chance.ts';
import { clamp, ramp, smoothstep, type Paint } from './color.ts';
import { type Painting, pressures, type StrokeOptions } from './painting.ts';
import { boundsOf, distance, type Point, type Points } from './shapes.ts';

/** Paints leaves in round clumps, from dark to light. */
export function foliage(
  painting: Painting,
  clumps: readonly (readonly [x: number, y: number, radius: number])[],
  colors: readonly Paint[],
  chance: Chance,
  { size = 26, density = 1, head = 'my_head_005.png' } = {},
): void {
  // The extent of all clumps together, so that the shading below can darken the whole crown
  // towards its foot and not just each clump.
  const top = Math.min(...clumps.map(([, y, radius]) => y - radius));
  const bottom = Math.max(...clumps.map(([, y, radius]) => y + radius));
  const leaves = clumps.flatMap(([x, y, radius]) =>
    Array.from({ length: Math.round((density * 7 * radius * radius) / size / size) }, () => {
      // The number of leaves follows the area: radius 52 and size 26 give 28. The exponent of 0.55
      // is close to a square root, which would spread them evenly over the disc, and so crowds
      // them only slightly in the middle.
      const angle = chance.between(0, 2 * Math.PI);
      const away = chance.part() ** 0.55;
      const [u, v] = [Math.cos(angle) * away, Math.sin(angle) * away * 0.86];
      const place = (y + v * radius - top) / (bottom - top);
      // Light falls from the upper left, where u and v are negative. With both at -0.5 and `place`
      // at 0.4, this is 0.5 + 0.15 + 0.21 = 0.86 before the random part.
      const light = clamp(0.5 - 0.3 * u - 0.42 * v - 0.28 * (place - 0.4) + chance.near(0.24));
      return { x: x + u * radius, y: y + v * radius, light };
    }),
  );
  // Sorts the leaves of all clumps together, so light ones lie on top and the clumps merge instead
  // of covering one another.
  for (const { x, y, light } of leaves.toSorted((a, b) => a.light - b.light)) {
    const settings = { image: head, imgRotate: 2, step: 0.5 };
    painting.stroke(
      [
        [x, y],
        [x + 0.5, y],
      ],
      { color: ramp(colors, light), size: size * chance.between(0.7, 1.25), settings },
    );
  }
}

/** Covers a shape with short hairs. */
export function fur(
  painting: Painting,
  inside: (x: number, y: number) => boolean,
  area: readonly [left: number, top: number, right: number, bottom: number],
  options: {
    readonly color: (x: number, y: number) => Paint;
    /**
     * In radians, read once at the root of each hair.
     */
    readonly direction: (x: number, y: number) => number;
    readonly length: number;
    readonly size: number;
    /**
     * The distance between roots in pixels. Half the gap means four times as many strokes.
     */
    readonly gap: number;
    readonly chance: Chance;
  },
): void {
  const { color, direction, length, size, gap, chance } = options;
  const [left, top, right, bottom] = area;
  const roots: Point[] = [];
  for (let y = top; y < bottom; y += gap) {
    for (let x = left; x < right; x += gap) {
      // The shift is large compared with the gap and hides the grid. The test comes after it, so
      // each root is inside, but the hairs may reach over the edge.
      const root: Point = [x + chance.near(gap * 1.4), y + chance.near(gap * 1.4)];
      if (inside(...root)) roots.push(root);
    }
  }
  for (const [x, y] of chance.shuffle(roots)) {
    const angle = direction(x, y) + chance.near(0.5);
    const bend = angle + chance.near(0.5);
    const reach = length * chance.between(0.6, 1.2);
    const middle: Point = [x + Math.cos(angle) * reach * 0.5, y + Math.sin(angle) * reach * 0.5];
    // The second half leaves at its own angle, which gives the hair a slight curve.
    const end: Point = [middle[0] + Math.cos(bend) * reach * 0.5, middle[1] + Math.sin(bend) * reach * 0.5];
    painting.stroke([[x, y], middle, end], {
      color: color(x, y),
      size: size * chance.between(0.7, 1.3),
      pressure: pressures.flick,
      brush: '硬笔 钢笔',
      settings: { taperHS: 0, taperTS: 0 },
    });
  }
}

/** Fills a shape in one wet stroke, from the edge to the middle, so that pigment only pools at the edge. */
export function wash(painting: Painting, shape: Points, color: Paint, options: StrokeOptions = {}): void {
  const [left, top, right, bottom] = boundsOf(shape);
  // A third of the shorter side unless the caller sets a size: a shape of 120 by 60 gets 20.
  const size = options.size ?? clamp(Math.min(right - left, bottom - top) / 3, 6, 90);
  // The average of the corners, not the centre of the area, so closely spaced corners pull it
  // towards them. The shape needs at least one corner.
  const middle: Point = [
    shape.reduce((sum, [x]) => sum + x, 0) / shape.length,
    shape.reduce((sum, [, y]) => sum + y, 0) / shape.length,
  ];
  const widest = Math.max(...shape.map((point) => distance(point, middle)));
  const way: Point[] = [];
  // Each ring moves the corners further in, by half a brush size, so neighbouring rings overlap. A
  // corner 100 pixels from the middle has `part` 0.75 at an inset of 25; corners nearer than the
  // inset collapse onto the middle.
  for (let inset = size * 0.42; inset < widest + size * 0.3; inset += size * 0.5) {
    for (const [x, y] of [...shape, shape[0]!]) {
      const away = distance([x, y], middle) || 1;
      const part = Math.max(0, 1 - inset / away);
      way.push([middle[0] + (x - middle[0]) * part, middle[1] + (y - middle[1]) * part]);
    }
  }
  // Uneven, as if some places got more water.
  const pressure = (part: number) => {
    // Finds the point again from its position along the stroke. That works because a straight
    // stroke uses the points as they are, without adding any.
    const [x, y] = way[Math.round(part * (way.length - 1))]!;
    return smoothstep(0.25, 0.7, fractalNoise(x / size / 1.6, y / size / 1.6, Math.round(middle[0]), 3));
  };
  const settings = { ctrPressSize: 0, ctrPressFlow: 0.75, texDeep: 0.6 };
  // The caller's options replace the defaults, and `settings` as a whole, not key by key. The size
  // comes last because the rings were spaced for it.
  painting.stroke(way, { brush: '软笔 水彩', isStraight: true, color, pressure, settings, ...options, size });
}

/** Hatches a shape in pencil. `dark` is the pressure at each place, from 0 to 1. */
export function hatch(
  painting: Painting,
  area: readonly [left: number, top: number, right: number, bottom: number],
  dark: (x: number, y: number) => number,
  options: StrokeOptions & {
    readonly angle: number;
    readonly gap: number;
    readonly chance: Chance;
    readonly length?: number;
    /**
     * How far a line bows, as a part of its length: at 0.06, a line of 120 pixels bows by 7.2.
     */
    readonly bend?: number;
  },
): void {
  const { angle, gap, chance, length = 120, bend = 0.06, ...stroke } = options;
  const [left, top, right, bottom] = area;
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
  const [middleX, middleY] = [(left + right) / 2, (top + bottom) / 2];
  // Half the diagonal, so the turned rows cover the area at any angle.
  const reach = Math.hypot(right - left, bottom - top) / 2;
  for (let across = -reach; across < reach; across += gap) {
    // A random start for each row keeps the breaks between lines from forming a seam.
    let along = -reach + chance.part() * length;
    while (along < reach) {
      const long = length * chance.between(0.7, 1.3);
      const drift = chance.near(gap * 0.8);
      const values: number[] = [];
      const points: Point[] = [];
      // Draws the run collected so far and starts a new one. Runs of fewer than three points are
      // dropped. The arrays are emptied in place and reused, so the stroke gets copies.
      const flush = () => {
        if (points.length > 2) {
          const own = [...values];
          // Starts at 0.3 of the pressure, reaches all of it after about 12% of the line and falls
          // to 0.15 over the last 17%.
          const fade = (part: number) => Math.min(1, part * 6 + 0.3, (1 - part) * 5 + 0.15);
          painting.stroke([...points], {
            brush: '铅笔 2B铅笔',
            color: '#33323a',
            isStraight: true,
            ...stroke,
            // Stands after the caller's options, so a pressure passed there has no effect, while
            // brush and colour can be replaced.
            pressure: (part) => own[Math.round(part * (own.length - 1))]! * fade(part),
          });
        }
        points.length = values.length = 0;
      };
      for (let step = 0; step <= long; step += 7) {
        const a = along + step;
        const b = across + drift + bend * long * ((step / long - 0.5) ** 2 * 4 - 0.5);
        const [x, y] = [middleX + a * cos - b * sin, middleY + a * sin + b * cos];
        // `dark` isn't asked outside the area. The zero ends the run there.
        const value = x < left || x > right || y < top || y > bottom ? 0 : dark(x, y);
        if (value > 0.03) {
          points.push([x, y]);
          values.push(clamp(value));
        } else flush();
      }
      flush();
      // Moves on by less than the line's length: after 120 pixels the next line starts at 103, so
      // the faded ends overlap.
      along += long * 0.86;
    }
  }
}

/** Paints soft light or shadow with the airbrush. */
export function glow(painting: Painting, [x, y]: Point, radius: number, color: Paint, opacity = 1): void {
  // The stroke is only one pixel long, so its size alone sets the extent, which is why the radius
  // is doubled.
  painting.stroke(
    [
      [x, y],
      [x + 1, y],
    ],
    { brush: '软笔 喷枪', color, size: radius * 2, opacity, settings: { current: 1 } },
  );
}
