/*
 * Renders the entries of two tables, `heads` and `textures`, to square PNG files. An entry holds a
 * function that gives the opacity at a point, made from formulas, noise or an SVG drawing that
 * `svg` turns into pixels first. The loop at the end samples this function at the pixel centres,
 * lets `normalize` adjust textures, rounds to the picture's levels and writes the result as alpha.
 * Randomness comes from `hash` with fixed seeds, so another run draws the same shapes. The keys
 * are also the file paths, and the table an entry is in decides its coordinates.
 */
import { mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import sharp from 'sharp';

/*
 * Generates the heads and textures of brushes: white images with the shape in the alpha channel.
 *
 *   npx tsx scripts/make-brush-images.ts [NAME …]
 *
 * Heads touch the edges of the image. Textures are seamless tiles, and most opaque where paint sticks best.
 */

/** Opacity at a point. Coordinates run from -1 to 1 in heads, and from 0 to 1 in textures. */
type Field = (x: number, y: number) => number;

interface Picture {
  readonly field: Field;
  readonly side: number;
  /** Levels of alpha. Grain and hard edges need only a few, which makes the file smaller. */
  readonly levels: number;
}

const clamp = (value: number) => Math.min(1, Math.max(0, value));
/**
 * An S-curve: 0 up to `from`, 1 from `to` on, and level at both ends, so that no crease shows.
 * `from` has to be below `to`. Callers subtract it from 1 to fade out: in `1 - smoothstep(0.96, 1,
 * 0.97)` the part is 0.25, the curve 0.156 and the result 0.844.
 */
const smoothstep = (from: number, to: number, value: number) => {
  const part = clamp((value - from) / (to - from));
  return part * part * (3 - 2 * part);
};
const mix = (a: number, b: number, part: number) => a + (b - a) * part;

/**
 * Mixes whole numbers into a fraction from 0 up to, but not including, 1. `Math.imul` keeps 32
 * bits, and `>>> 0` drops the sign before the division by 2 to the power of 32. Without the 1
 * added to the seed, `hash(0, 0, 0)` would be 0.
 */
function hash(x: number, y: number, seed: number): number {
  let value = Math.imul(x, 0x27d4eb2d) ^ Math.imul(y, 0x165667b1) ^ Math.imul(seed + 1, 0x9e3779b1);
  value = Math.imul(value ^ (value >>> 15), 0x85ebca6b);
  value = Math.imul(value ^ (value >>> 13), 0xc2b2ae35);
  return ((value ^ (value >>> 16)) >>> 0) / 0x100000000;
}

/**
 * A repeatable sequence: a number depends on the seed and on how many were taken before it.
 * Adding, removing or swapping a call within a drawing therefore changes what follows in it.
 */
function randoms(seed: number): () => number {
  let count = 0;
  return () => hash(count++, 7, seed);
}

/**
 * `%` keeps the sign of the value, so the period is added and a second remainder taken: -1 with a
 * period of 512 gives 511, not -1.
 */
const around = (value: number, period: number) => ((value % period) + period) % period;

/**
 * Seamless noise. Its values are evenly distributed from 0 to 1, so that 70 % of the area lies above 0.3. The size of
 * the grain is relative to the image.
 */
function specks(size: number, seed: number, stretch = 1): Field {
  // Has to stay 512, because `index >> 9` below divides by 512 to get the row.
  const side = 512;
  let values = Float32Array.from(
    { length: side * side },
    (_, index) => hash(index % side, index >> 9, seed) - 0.5,
  );
  // Blurs along the rows and then along the columns. This equals a blur in both directions at
  // once, at far less cost: for a size of 0.07 it adds 2 × 89 values per point instead of 89 × 89.
  // `stretch` widens only the first pass, so the grain lies along x. Callers swap x and y to make
  // it stand upright.
  for (const [spread, step] of [
    [(size * side * stretch) / 2.5, 1],
    [(size * side) / 2.5, side],
  ] as const) {
    const reach = Math.ceil(spread * 3);
    // A bell curve, cut off at three times its spread. The weights don't add up to 1, which
    // doesn't matter, since the values are divided by their deviation afterwards.
    const weights = Array.from({ length: reach * 2 + 1 }, (_, index) =>
      Math.exp(-(((index - reach) / spread) ** 2) / 2),
    );
    const blurred = new Float32Array(values.length);
    for (let index = 0; index < values.length; index++) {
      // The position along the line being blurred, while `start` is the index where that line
      // begins. Index 1030 is column 6 of row 2: the first pass has place 6 and start 1024, the
      // second has place 2 and start 6.
      const place = Math.floor(index / step) % side;
      const start = index - place * step;
      let sum = 0;
      for (let away = -reach; away <= reach; away++) {
        // Wraps at the ends of the line, which makes the noise seamless. The added `side * 4`
        // keeps the sum from being negative, as long as `reach` is no larger than that.
        sum += values[start + ((place + away + side * 4) % side) * step]! * weights[away + reach]!;
      }
      blurred[index] = sum;
    }
    values = blurred;
  }
  // The mean is about 0, since 0.5 was taken off the random numbers, so the root of the mean
  // square serves as the deviation. In the next step, 0 becomes 0.5 and a value one deviation
  // higher becomes about 0.85.
  const deviation = Math.sqrt(values.reduce((sum, value) => sum + value * value, 0) / values.length);
  // The values are sums, so normally distributed. The logistic function approximates their cumulative distribution.
  values = values.map((value) => 1 / (1 + Math.exp((-1.7 * value) / deviation)));
  return (x, y) => {
    // Interpolates between the four nearest values, which belong to the centres of their squares.
    // Coordinates outside the image wrap: at x = 0, u is -0.5, halfway between column -1, which is
    // read as 511, and column 0.
    const [u, v] = [around(x, 1) * side - 0.5, around(y, 1) * side - 0.5];
    const [left, top] = [Math.floor(u), Math.floor(v)];
    const at = (column: number, row: number) => values[around(row, side) * side + around(column, side)]!;
    const upper = mix(at(left, top), at(left + 1, top), u - left);
    return mix(upper, mix(at(left, top + 1), at(left + 1, top + 1), u - left), v - top);
  };
}

/** Cellular noise: the distances to the nearest and second nearest of scattered points, one per cell. */
function cells(x: number, y: number, count: number, seed: number): [nearest: number, second: number] {
  // Distances are in cells, not in image widths. `second - nearest` is 0 on the border between two
  // cells and grows inwards, which callers use for cracks and gaps. The pattern repeats without a
  // seam only if `count` is a whole number.
  const [u, v] = [x * count, y * count];
  let [nearest, second] = [9, 9];
  for (let row = Math.floor(v) - 1; row <= Math.floor(v) + 1; row++) {
    for (let column = Math.floor(u) - 1; column <= Math.floor(u) + 1; column++) {
      // Only the hash gets the wrapped numbers. The distance needs the unwrapped ones, or a point
      // just across the border would seem to lie on the far side of the image.
      const [a, b] = [around(column, count), around(row, count)];
      const away = Math.hypot(column + hash(a, b, seed) - u, row + hash(a, b, seed + 50) - v);
      if (away < nearest) [nearest, second] = [away, nearest];
      else if (away < second) second = away;
    }
  }
  return [nearest, second];
}

// Heads

const crisp = (field: Field, side = 512): Picture => ({ field, side, levels: 16 });
const grainy = (field: Field, side = 256): Picture => ({ field, side, levels: 16 });
const soft = (field: Field, side = 128): Picture => ({ field, side, levels: 255 });

/** A round head. Its centre is fully opaque, since a row of dabs would show ripples otherwise. */
const round =
  (hardness: number): Field =>
  (x, y) => {
    const away = Math.hypot(x, y);
    // The radius up to which the head is opaque. At a hardness of 0.5 it is 0.5525, and from there
    // the opacity falls to 0 at 1. Even the hardest head keeps a rim of 0.015 to smooth its edge.
    const core = mix(0.12, 0.985, hardness);
    return 1 - smoothstep(core, 1, away);
  };

/** The distance from the centre, up to 1 at a ragged edge. */
const torn = (specked: Field, amount: number): Field => {
  return (x, y) => {
    // `|| 1` avoids 0 / 0 at the centre. The noise is read on a circle around (0.5, 0.5), so it
    // depends only on the direction. As it is added to the distance, it can only pull the edge
    // inwards: an amount of 0.4 puts the edge between 0.6 and 1.
    const away = Math.hypot(x, y) || 1;
    return away + amount * specked(0.5 + (x / away) * 0.3, 0.5 + (y / away) * 0.3);
  };
};

/**
 * Turns a distance into a shape with a hard edge. The short fade avoids jagged steps, and it ends
 * at 0.99 so that it still fits into the image.
 */
const cut =
  (away: Field): Field =>
  (x, y) =>
    1 - smoothstep(0.96, 0.99, away(x, y));

/** Chalk or crayon: covers only part of the paper, and less towards the edge. */
const dry = (shape: Field, size: number, seed: number, cover: number, stretch = 1): Field => {
  // Made once per head. Inside the function below, the whole noise would be computed again for
  // each pixel.
  const grain = specks(size, seed, stretch);
  return (x, y) => {
    // The shape acts as pressure. Grain is evenly distributed, so a share of about `cover *
    // pressed` lies above the threshold. With a cover of 0.75 and full pressure, grain up to 0.175
    // stays empty, 0.25 gives 0.3, and from 0.425 on it is opaque. The last factor fades out the
    // specks where the pressure is below 0.15.
    const pressed = shape(x, y);
    return (
      pressed &&
      clamp((grain(x / 2 + 0.5, y / 2 + 0.5) - 1 + cover * pressed) * 4 + 0.3) * smoothstep(0, 0.15, pressed)
    );
  };
};

/**
 * Width and height are measured from the centre, and the softness is a share of them: `block(1,
 * 0.3, 0.15)` spans the whole image and fades vertically between 0.255 and 0.3.
 */
const block =
  (width: number, height: number, softness = 0.1): Field =>
  (x, y) =>
    (1 - smoothstep(width * (1 - softness), width, Math.abs(x))) *
    (1 - smoothstep(height * (1 - softness), height, Math.abs(y)));

async function svg(body: string, side = 512): Promise<Field> {
  const source = `<svg xmlns="http://www.w3.org/2000/svg" width="${side}" height="${side}" viewBox="-100 -100 200 200"
    fill="#fff" stroke-linecap="round" stroke-linejoin="round">${body}</svg>`;
  // Four bytes per pixel, of which only the last one, alpha, is read below. A colour in a drawing
  // therefore matters only inside a mask, where black cuts a hole.
  const { data } = await sharp(Buffer.from(source)).ensureAlpha().raw().toBuffer({ resolveWithObject: true });
  return (x, y) => {
    // Takes the pixel at this point without interpolating. `draw` uses 512 pixels for both the
    // drawing and the picture, so each sample falls into a pixel of its own. The limits catch x =
    // 1, which would give column 512.
    const column = Math.min(side - 1, Math.max(0, Math.floor(((x + 1) / 2) * side)));
    const row = Math.min(side - 1, Math.max(0, Math.floor(((y + 1) / 2) * side)));
    return data[(row * side + column) * 4 + 3]! / 255;
  };
}

const draw = async (body: string): Promise<Picture> => crisp(await svg(body));
const line = (path: string, width: number) =>
  `<path d="${path}" fill="none" stroke="#fff" stroke-width="${width}"/>`;
const fill = (path: string, opacity = 1) => `<path d="${path}" opacity="${opacity}"/>`;
const dot = (x: number, y: number, radius: number, opacity = 1) =>
  `<circle cx="${x.toFixed(1)}" cy="${y.toFixed(1)}" r="${radius.toFixed(2)}" opacity="${opacity.toFixed(2)}"/>`;
/**
 * SVG applies these from right to left: the body is scaled, then turned around the origin, then
 * moved. So x and y are neither scaled nor turned.
 */
const turned = (body: string, angle: number, scale = 1, x = 0, y = 0) =>
  `<g transform="translate(${x} ${y}) rotate(${angle}) scale(${scale})">${body}</g>`;
/**
 * The copies turn around the origin, so the body has to be drawn away from it, like a petal that
 * points up.
 */
const ring = (count: number, body: string, start = 0) =>
  Array.from({ length: count }, (_, index) => turned(body, start + (index * 360) / count)).join('');

/** Scatters shapes over a disc. `spread` sets the density towards the edge. */
function strewn(
  count: number,
  seed: number,
  spread: number,
  one: (random: () => number, away: number) => string,
) {
  const random = randoms(seed);
  return Array.from({ length: count }, () => {
    // An exponent of 0.5 would spread the shapes evenly over the disc. Higher ones crowd them in
    // the middle: a random 0.25 becomes 0.5 with an exponent of 0.5, but 0.38 with 0.7.
    const away = random() ** spread;
    const turn = random() * 2 * Math.PI;
    const body = one(random, away);
    return `<g transform="translate(${(Math.cos(turn) * away * 94).toFixed(1)} ${(Math.sin(turn) * away * 94).toFixed(1)})">${body}</g>`;
  }).join('');
}

/**
 * Corners alternate between tips at 98 and notches at `inner`. The first tip is at the top,
 * because y runs down. `star(5, 40)` has ten corners, 36 degrees apart.
 */
function star(points: number, inner: number): string {
  const corners = Array.from({ length: points * 2 }, (_, index) => {
    const away = index % 2 ? inner : 98;
    const turn = (index * Math.PI) / points;
    return `${(Math.sin(turn) * away).toFixed(1)} ${(-Math.cos(turn) * away).toFixed(1)}`;
  });
  return `M${corners.join('L')}Z`;
}

/** The ends of bristles, each with more or less paint. */
const bristles = (count: number, seed: number, width: number, height: number, size: number) => {
  const random = randoms(seed);
  return Array.from({ length: count }, () => {
    // The square root spreads the bristles evenly, where the plain number would crowd them in the
    // middle. Below, `size` is taken off the width and height so that even the largest dot ends at
    // the edge: 92 + 6 = 98.
    const away = Math.sqrt(random());
    const turn = random() * 2 * Math.PI;
    const [x, y] = [Math.cos(turn) * away * (width - size), Math.sin(turn) * away * (height - size)];
    return dot(x, y, size * mix(0.4, 1, random()), mix(0.35, 1, random()));
  }).join('');
};

/**
 * Runs from a base at y = 98, twice `width` across, to a tip at `98 - height` that is shifted
 * sideways by `lean`. The middle one in head_4001 is 196 high, so its tip is at -98.
 */
const blade = (x: number, lean: number, height: number, width: number) =>
  fill(
    `M${x - width} 98Q${x + lean * 0.2} ${98 - height * 0.6} ${x + lean} ${98 - height}Q${x + lean * 0.4} ${98 - height * 0.5} ${x + width} 98Z`,
  );
/**
 * These outlines use the units of the drawing, from -100 to 100, and don't go beyond 98. The petal
 * starts at the origin, so that `ring` can turn it around the centre.
 */
const leaf = 'M0-98C46-52 44 30 0 98C-44 30-46-52 0-98Z';
const petal = 'M0 0C-46-34-40-92-12-96L0-84L12-96C40-92 46-34 0 0Z';
const drop = 'M0-98C18-50 52-14 52 36A52 52 0 0 1-52 36C-52-14-18-50 0-98Z';
const heart =
  'M0 92C-50 48-98 14-98-34C-98-68-74-88-48-88C-24-88-8-74 0-56C8-74 24-88 48-88C74-88 98-68 98-34C98 14 50 48 0 92Z';
const flake = line('M0 0V-94M0-30L-20-50M0-30L20-50M0-58L-18-76M0-58L18-76', 7);

/**
 * Both are shared by several heads, so a new size or seed here changes all of those.
 */
const blots = specks(0.12, 61);
const streaks = specks(0.012, 104, 10);

/**
 * A key is the path of the file below src/assets/brushes, without its extension. Drawings are
 * promises, and they start to render when this table is built, even if only one image is wanted.
 */
const heads: Record<string, Picture | Promise<Picture>> = {
  ...Object.fromEntries(
    Array.from({ length: 11 }, (_, step) => [
      `headImage/blur_${step * 10}`,
      step === 10 ? crisp(round(1)) : soft(round(step / 10), step > 6 ? 256 : 128),
    ]),
  ),
  'headImage/brush_paint_blur_128': soft((x, y) => smoothstep(0, 1, 1 - Math.hypot(x, y)) ** 1.5),
  'headImage/brush_paint_crayon_128': grainy(dry(round(0.85), 0.022, 3, 0.75)),
  'headImage/brush_paint_crayon2_128': grainy(dry(block(1, 0.62, 0.12), 0.02, 5, 0.7, 1.6)),
  'headImage/brush_paint_crayon3_128': grainy(
    dry((x, y) => 1 - smoothstep(0.85, 1, torn(blots, 0.25)(x, y)), 0.035, 9, 0.8),
  ),
  'headImage/brush_paint_head_pencil_2h': grainy(dry(round(0.4), 0.03, 12, 0.95), 128),
  'headImage/brush_paint_marker_128': crisp(
    (x, y) =>
      1 -
      smoothstep(
        0.96,
        1,
        Math.hypot(Math.max(0, Math.abs(x) - 0.8) / 0.2, Math.max(0, Math.abs(y) - 0.18) / 0.2),
      ),
  ),
  'headImage/brush_paint_normal_128': soft(round(0.9), 256),
  'headImage/brush_paint_pencil_128': grainy(dry(round(0.6), 0.022, 14, 0.85)),
  // Tips and sticks
  'headImage/head_000': crisp(block(1, 1, 0.01), 128),
  'headImage/head_01': crisp((x, y) => 1 - smoothstep(0.97, 1, Math.hypot(x, y / 0.28))),
  'headImage/head_02': draw(turned('<rect x="-98" y="-8" width="196" height="16" rx="8"/>', -40, 1)),
  'headImage/head_03': draw(
    fill(
      `M-98 34${Array.from({ length: 8 }, (_, i) => `L${-86 + i * 24.5}-34L${-74 + i * 24.5} 34`).join('')}Z`,
    ),
  ),
  'headImage/head_04': draw(bristles(170, 21, 98, 24, 6)),
  // A single splash of ink. The brushes scatter many.
  'headImage/head_137': draw(
    dot(-6, 8, 60) +
      dot(16, -12, 50) +
      dot(44, -50, 9) +
      dot(62, -66, 14) +
      Array.from({ length: 12 }, (_, i) => {
        // Three separate numbers per drop. Squaring the size makes most drops small: 0.5 gives a
        // radius of about 2.6 instead of 3.75.
        const [far, turn, size] = [1, 2, 3].map((part) => hash(i, part, 137)) as [number, number, number];
        const away = mix(76, 93, far);
        const angle = turn * 2 * Math.PI;
        return dot(Math.cos(angle) * away, Math.sin(angle) * away, mix(1.5, 6, size ** 2));
      }).join(''),
  ),
  'headImage/head_140': crisp(cut(torn(specks(0.16, 140), 0.4))),
  'headImage/head_158': grainy(dry(block(1, 0.3, 0.15), 0.016, 158, 0.75)),
  'headImage/head_159': grainy(dry(block(0.98, 0.7, 0.2), 0.014, 159, 0.62)),
  'headImage/head_160': grainy(dry(block(0.98, 0.16, 0.2), 0.012, 160, 0.8, 3)),
  'headImage/head_165': grainy((x, y) => {
    // There are 13 cells across. Where the difference is below 0.12, near the border of two cells,
    // nothing is painted, which leaves gaps between the pieces.
    const [near, second] = cells(x / 2 + 0.5, y / 2 + 0.5, 13, 165);
    return smoothstep(0.12, 0.3, second - near) * (1 - smoothstep(0.8, 1, torn(blots, 0.3)(x, y)));
  }),
  // A flat brush with worn corners
  'headImage/head_167': grainy((x, y) => {
    // The distance outside an inner box that reaches 0.32 sideways and 0.66 up and down, in units
    // of 0.34, which rounds the corners. The noise moves the edge by up to 0.08 either way. It
    // ignores x, so both ends of a row move alike.
    const [along, across] = [Math.max(0, Math.abs(x) - 0.32) / 0.34, Math.max(0, Math.abs(y) - 0.66) / 0.34];
    const away = Math.hypot(along, across) + 0.16 * (streaks(0.2, y * 0.5 + 0.5) - 0.5);
    return 1 - smoothstep(0.72, 0.94, away);
  }, 512),
  'headImage/head_20': draw(bristles(240, 20, 96, 96, 6)),
  'headImage/head_21': draw(
    Array.from({ length: 26 }, (_, i) => {
      // The angle runs about 60 degrees to either side of the top. Dividing by 25 puts the last of
      // the 26 dots at the very end.
      const turn = mix(-1.05, 1.05, i / 25);
      return dot(
        Math.sin(turn) * 108,
        66 - Math.cos(turn) * 74,
        mix(2.4, 5, hash(i, 1, 21)),
        mix(0.5, 1, hash(i, 2, 21)),
      );
    }).join(''),
  ),
  // Plants
  'headImage/head_4001': draw(
    Array.from({ length: 13 }, (_, i) =>
      blade(-40 + i * 6.6, (i - 6) * 13, 196 - Math.abs(i - 6) * 15, 4),
    ).join(''),
  ),
  'headImage/head_4002': draw(
    strewn(46, 4002, 0.7, (random) =>
      turned(
        line(
          `M${-10 - random() * 34} 0Q0 ${random() * 12 - 6} ${10 + random() * 34} 0`,
          mix(1.4, 3.4, random()),
        ),
        random() * 180,
      ),
    ),
  ),
  'headImage/head_4003': draw(
    `<mask id="m"><rect x="-100" y="-100" width="200" height="200"/>${line('M0 98V-80M0 50L-26 18M0 50L26 18M0 14L-30-20M0 14L30-20M0-24L-24-52M0-24L24-52', 3).replaceAll('#fff', '#000')}</mask><g mask="url(#m)">${fill(leaf)}</g>`,
  ),
  'headImage/head_4004': draw(turned(fill('M0-98C15-50 17 20 0 98C-17 20-15-50 0-98Z'), 20)),
  'headImage/head_4005': draw(
    fill(
      'M0 58L-6 52L-44 62L-38 40L-88 14L-74 4L-84-34L-56-28L-48-44L-24-18L-34-74L-16-64L0-98L16-64L34-74L24-18L48-44L56-28L84-34L74 4L88 14L38 40L44 62L6 52L3 98H-3Z',
    ),
  ),
  'headImage/head_4006': draw(
    ring(
      26,
      line('M0-10V-78', 1.6) +
        ring(7, line('M0 0V-15', 1.4)).replace('<g', '<g').replaceAll('translate(0 0)', 'translate(0 -80)'),
    ) + dot(0, 0, 9),
  ),
  'headImage/head_4007': draw(ring(5, fill(petal, 0.92)) + ring(9, line('M0 0V-26', 0) + dot(0, -28, 2.5))),
  'headImage/head_4008': draw(
    `<mask id="m"><rect x="-100" y="-100" width="200" height="200"/><circle r="25" fill="#000"/></mask><g mask="url(#m)">${ring(14, fill('M0 0C-16-40-16-86 0-98C16-86 16-40 0 0Z'))}</g>${dot(0, 0, 19)}`,
  ),
  // Sky and water
  'headImage/head_4015': soft((x, y) => {
    // With a flat base.
    const puffs = [
      [-0.5, 0.16, 0.42],
      [-0.1, -0.14, 0.52],
      [0.36, 0, 0.46],
      [0.62, 0.22, 0.32],
      [0.1, 0.2, 0.5],
    ] as const;
    // The strongest puff wins. A sum would show brighter patches where puffs overlap.
    const body = puffs.reduce((most, [left, top, size]) => {
      return Math.max(most, 1 - smoothstep(0.45, 1, Math.hypot(x - left, y - top) / size));
    }, 0);
    return body * mix(0.75, 1, blots(x / 2, y / 2)) * (1 - smoothstep(0.25, 0.62, y));
  }, 256),
  'headImage/head_4019': soft((x, y) => {
    // Shifts the point by up to 0.175, depending on where it is, which makes the outline uneven.
    // The last factor below ends the shape at a distance of 1, whatever the noise does.
    const drift = (blots(y * 0.4, x * 0.4) - 0.5) * 0.35;
    const away = Math.hypot(x + drift, (y + drift) * 1.15);
    return (
      (1 - smoothstep(0.05, 0.95, away)) *
      mix(0.2, 1, blots(x * 0.45 + 0.2, y * 0.45)) *
      (1 - smoothstep(0.8, 1, Math.hypot(x, y)))
    );
  }, 256),
  'headImage/head_4020': draw(
    [30, 56, 82]
      .map(
        (r, i) =>
          `<ellipse rx="${r + 14}" ry="${(r + 14) * 0.42}" fill="none" stroke="#fff" stroke-width="${6 - i * 1.6}" opacity="${1 - i * 0.22}"/>`,
      )
      .join(''),
  ),
  'headImage/head_4021': draw(ring(6, flake)),
  'headImage/head_4022': draw(fill(drop)),
  'headImage/head_4023': draw(
    `<defs><radialGradient id="b"><stop offset=".72" stop-color="#fff" stop-opacity=".08"/><stop offset=".95" stop-color="#fff" stop-opacity=".75"/><stop offset="1" stop-color="#fff"/></radialGradient></defs><circle r="97" fill="url(#b)"/>${line('M-62-34A72 72 0 0 1-28-66', 11)}${dot(-70, -12, 5)}`,
  ),
  'headImage/head_4025': draw(fill(star(5, 40))),
  'headImage/head_4026': draw(fill('M0-98Q8-8 98 0Q8 8 0 98Q-8 8-98 0Q-8-8 0-98Z')),
  'headImage/head_4027': soft((x, y) => {
    const away = Math.hypot(x, y);
    // A faint disc with a bright rim: 0.42 inside, rising to 0.92 at a distance of 0.94, then
    // falling to 0 at 1.
    return (0.42 + 0.5 * smoothstep(0.78, 0.94, away)) * (1 - smoothstep(0.95, 1, away));
  }, 256),
  'headImage/head_4028': draw(
    strewn(70, 4028, 0.6, (random) =>
      random() < 0.12
        ? turned(fill('M0-98Q8-8 98 0Q8 8 0 98Q-8 8-98 0Q-8-8 0-98Z'), 0, 0.1 + random() * 0.1)
        : dot(0, 0, mix(0.8, 3, random() ** 2), mix(0.5, 1, random())),
    ),
  ),
  'headImage/head_4029': soft((x, y) => {
    // Goes from 0 at the left edge to 1 at x = 0.86. The tail becomes more opaque with it, and
    // widens from 0.02 to 0.15. The round end at x = 0.84 has a radius of 0.15, so it stops at
    // 0.99, inside the image.
    const way = clamp((x + 1) / 1.86);
    const width = 0.02 + 0.13 * way ** 2;
    const tail =
      way ** 1.6 * (1 - smoothstep(width * 0.4, width, Math.abs(y))) * (1 - smoothstep(0.85, 0.98, x));
    return Math.max(tail, 1 - smoothstep(0.05, 0.15, Math.hypot(x - 0.84, y)));
  }, 256),
  'headImage/head_4031': draw(fill('M26-98L-52 12L-8 6L-32 98L54-26L10-18Z')),
  'headImage/head_4037': draw(fill(heart)),
  'headImage/head_4039': draw('<path d="M-30-98H30V-30H98V30H30V98H-30V30H-98V-30H-30Z"/>'),
  'headImage/head_4042': draw(fill('M0-98L98 0L0 98L-98 0Z')),
  // Patterns
  'headImage/head_4048': draw(
    line(Array.from({ length: 6 }, (_, i) => `M${-95 + i * 38}-98V98M-98 ${-95 + i * 38}H98`).join(''), 5),
  ),
  'headImage/head_4049': draw(
    Array.from({ length: 49 }, (_, i) => dot(-84 + (i % 7) * 28, -84 + Math.floor(i / 7) * 28, 10)).join(''),
  ),
  'headImage/head_4050': draw(
    line(Array.from({ length: 7 }, (_, i) => `M${-98 + i * 24} 94L${-46 + i * 24}-94`).join(''), 7),
  ),
  'headImage/head_4051': draw(
    line([-60, -20, 20, 60].map((y) => `M-94 ${y}Q-70 ${y - 34}-47 ${y}T0 ${y}T47 ${y}T94 ${y}`).join(''), 9),
  ),
  'headImage/head_4057': draw(
    '<path shape-rendering="crispEdges" d="M-50-100H50V-50H100V50H50V100H-50V50H-100V-50H-50Z"/>',
  ),
  // Hair and skin
  'headImage/head_4060': draw(
    Array.from({ length: 30 }, (_, i) =>
      line(
        `M${mix(-92, 92, hash(i, 1, 60))} ${mix(-95, -40, hash(i, 2, 60))}q${mix(-14, 14, hash(i, 3, 60))} 50 ${mix(-10, 10, hash(i, 4, 60))} ${mix(90, 130, hash(i, 5, 60))}`,
        mix(1.5, 3.5, hash(i, 6, 60)),
      ),
    ).join(''),
  ),
  'headImage/head_4061': draw(
    strewn(90, 4061, 0.55, (random) =>
      turned(line(`M0 0V${mix(5, 13, random())}`, mix(1.8, 3, random())), mix(-30, 30, random())),
    ),
  ),
  'headImage/head_4062': grainy((x, y) => {
    // Spots around the scattered points. A spot ends at 0.34 of a cell, which is 0.04 in the
    // coordinates of a head, since 17 cells span a width of 2.
    const [near] = cells(x / 2 + 0.5, y / 2 + 0.5, 17, 62);
    return (1 - smoothstep(0.1, 0.34, near)) * (1 - smoothstep(0.6, 1, Math.hypot(x, y)));
  }),
  'headImage/head_4064': draw(
    Array.from({ length: 44 }, (_, i) =>
      turned(
        fill('M-3 0Q-4-40 6-78Q8-40 3 0Z'),
        mix(-38, 38, hash(i, 1, 64)),
        mix(0.5, 1, hash(i, 2, 64)),
        Math.round(mix(-60, 60, hash(i, 3, 64))),
        Math.round(mix(10, 95, hash(i, 4, 64))),
      ),
    ).join(''),
  ),
  'headImage/head_4065': draw(
    '<ellipse cx="0" cy="44" rx="50" ry="42"/><ellipse cx="-74" cy="-8" rx="20" ry="28" transform="rotate(-24 -74 -8)"/><ellipse cx="-30" cy="-56" rx="22" ry="31" transform="rotate(-8 -30 -56)"/><ellipse cx="30" cy="-56" rx="22" ry="31" transform="rotate(8 30 -56)"/><ellipse cx="74" cy="-8" rx="20" ry="28" transform="rotate(24 74 -8)"/>',
  ),
  'headImage/head_4066': draw(
    `<path d="M-17 98V-68a17 17 0 0 1 34 0V98Z"/>${line('M-12 40H-44a16 16 0 0 1-16-16V-14M12 14H44a16 16 0 0 0 16-16V-40', 24)}`,
  ),
  'headImage/head_bamboo': draw(
    [-74, -28, 16, 62]
      .map((angle, index) =>
        turned(fill('M0 0C17 34 16 96 0 142C-16 96-17 34 0 0Z'), angle, [0.66, 0.98, 1, 0.68][index], 0, -52),
      )
      .join('') + line('M0-96V-50', 6),
  ),
  'headImage/head_round': crisp(cut(torn(specks(0.2, 77), 0.05))),
  // Chinese brushes, wet and dry
  'headImage/head_test1': draw(
    fill('M98 0C62 30 10 62-44 60C-80 58-98 30-98 0C-98-30-80-58-44-60C10-62 62-30 98 0Z'),
  ),
  'headImage/head_test2': grainy((x, y) => {
    // The divisor falls from 0.92 on the left to 0.68 on the right, so the outline is fuller on
    // the left than an ellipse would be.
    const away = Math.hypot(x, y / (0.8 - 0.12 * x));
    return 1 - smoothstep(0.96, 1, away);
  }, 512),
  'headImage/head_tube': soft((x, y) => {
    const away = Math.hypot(x, y);
    // The height of a half sphere on top of a base of 0.25. Without `Math.max` the corners, where
    // `away` exceeds 1, would give the root of a negative number, and NaN stays NaN even when
    // multiplied by 0.
    return (0.25 + 0.75 * Math.sqrt(Math.max(0, 1 - away * away))) * (1 - smoothstep(0.96, 1, away));
  }, 256),
  // Paint that collects at the edges of a wet stroke
  'headImage/head_water_1': soft((x, y) => {
    const away = Math.hypot(x, y);
    // The height relative to the circle at this x, so that 1 lies on its rim. The minimum of 0.02
    // keeps the root real and the divisor above 0. The rim is fully opaque only around the middle:
    // from 0.5 to either side on, the opacity stays at 0.5.
    const side = Math.abs(y) / Math.sqrt(Math.max(0.02, 1 - x * x));
    return (
      (0.5 + 0.5 * smoothstep(0.82, 0.95, side) * (1 - smoothstep(0.1, 0.5, Math.abs(x)))) *
      (1 - smoothstep(0.97, 1, away))
    );
  }, 256),
  // Painters' tools
  'shapes/my_head_001': draw(bristles(420, 101, 97, 97, 3.5)),
  'shapes/my_head_002': draw(bristles(300, 102, 98, 34, 4)),
  'shapes/my_head_003': draw(
    Array.from({ length: 11 }, (_, i) =>
      dot(-90 + i * 18, mix(-3, 3, hash(i, 1, 3)), mix(3, 6.5, hash(i, 2, 3))),
    ).join(''),
  ),
  'shapes/my_head_004': grainy((x, y) => {
    const knife = block(0.99, 0.2, 0.04)(x, y);
    // The streaks are evenly distributed, so about 16 % of the area stays empty and 70 % is
    // untouched. They run along x.
    return knife * smoothstep(0.16, 0.3, streaks(x / 2, y / 2));
  }),
  'shapes/my_head_005': draw(
    [0, 72, 144, 216, 288]
      .map((angle, i) =>
        turned(
          fill(leaf),
          angle + 10 * i,
          [0.5, 0.4, 0.46, 0.36, 0.42][i],
          Math.round(Math.sin((angle * Math.PI) / 180) * 50),
          Math.round(-Math.cos((angle * Math.PI) / 180) * 50),
        ),
      )
      .join(''),
  ),
  'shapes/my_head_006': draw(
    line('M0 98Q-6 0 0-96', 4) +
      Array.from({ length: 11 }, (_, index) => {
        // The pairs are largest halfway up: for index 5 the sine is 1, which gives 0.62, while the
        // first and the last pair get about 0.28.
        const length = 0.62 * Math.sin(((index + 1.6) / 13.2) * Math.PI) ** 0.8;
        return [-1, 1]
          .map((side) =>
            turned(fill('M0 0C9-30 8-84 0-112C-8-84-9-30 0 0Z'), side * 58, length, 0, 80 - index * 16),
          )
          .join('');
      }).join(''),
  ),
  'shapes/my_head_007': draw(
    line('M-96 20Q0-6 96-20', 5) +
      Array.from({ length: 34 }, (_, i) =>
        line(
          `M${-90 + i * 5.3} ${18 - i * 1.15}l${mix(10, 22, hash(i, 1, 7))} ${(i % 2 ? -1 : 1) * mix(34, 56, hash(i, 2, 7))}`,
          2.6,
        ),
      ).join(''),
  ),
  'shapes/my_head_008': grainy((x, y) => {
    const [near, second] = cells(x / 2 + 0.5, y / 2 + 0.5, 6, 108);
    return (
      smoothstep(0.05, 0.12, second - near) *
      mix(0.55, 1, streaks(x, y)) *
      (1 - smoothstep(0.86, 0.9, torn(blots, 0.3)(x, y)))
    );
  }),
  'shapes/my_head_009': draw(ring(12, dot(0, -84, 13)) + ring(8, dot(0, -50, 9)) + dot(0, 0, 18)),
  'shapes/my_head_010': draw(
    `${line('M-70 90Q-20 10 60-84', 4)}${fill('M-66 84C-84 10-20-70 72-98C78-30 30 66-50 74Z', 0.75)}`,
  ),
};

// Textures

const grain = (field: Field, side = 256): Picture => ({ field, side, levels: 24 });
/**
 * Gives 0 at whole numbers and 1 halfway between them. A texture needs a whole number of waves per
 * side to stay seamless.
 */
const wave = (value: number) => 0.5 - 0.5 * Math.cos(value * 2 * Math.PI);
/** Mostly high values, so that paint sticks to most of the paper. */
const raised = (value: number, low = 0.15, high = 0.6) => mix(0.05, 1, smoothstep(low, high, value));

const weave = (count: number, seed: number, uneven: number): Field => {
  const thick = specks(0.06, seed, 4);
  const fine = specks(0.012, seed + 1);
  return (x, y) => {
    const [u, v] = [x * count, y * count];
    // The threads alternate like the squares of a chessboard. `count` has to be even, or the
    // squares on both sides of the seam would be alike.
    const isOver = (Math.floor(u) + Math.floor(v)) % 2 === 0;
    const [along, across] = isOver ? [u, v] : [v, u];
    // Highest in the middle of the visible piece of thread, and 0 at its ends, where it dips under
    // the next one. Towards its sides it falls to a quarter.
    const bulge = Math.sin(around(along, 1) * Math.PI) ** 0.5 * (1 - Math.abs(around(across, 1) - 0.5) * 1.5);
    // `thick` is stretched along x, so upright threads read it with x and y swapped.
    const thread = isOver ? thick(x, y) : thick(y, x);
    return clamp(bulge * 1.35 - thread * uneven - (fine(x, y) - 0.5) * 0.25 + 0.1);
  };
};

const fibres = (size: number, seed: number, stretch: number): Field => {
  const lying = specks(size, seed, stretch);
  const standing = specks(size, seed + 1, stretch);
  // Swapping the coordinates turns the second noise upright. The maximum lets fibres cross without
  // adding up.
  return (x, y) => Math.max(lying(x, y), standing(y, x));
};

/** The finest grain that a texture can show. */
const grit = specks(0.0026, 9);
/**
 * Many textures mix these, so a change here alters all that use the noise. A size is a share of
 * the image: 0.07 is about 36 of 512 pixels.
 */
const [tooth, fine, small, middle, large, huge] = [
  specks(0.005, 0),
  specks(0.008, 1),
  specks(0.014, 2),
  specks(0.028, 3),
  specks(0.07, 4),
  specks(0.2, 5),
];

/**
 * Fields in this table have to repeat after 1 in both directions. Noise does so by itself, and
 * other patterns need whole numbers of repeats. Where a texture has noise of its own, an outer
 * function receives it once. A call of `specks` per pixel would blur 262,144 values each time.
 */
const textures: Record<string, Picture | Promise<Picture>> = {
  // Papers
  'bgTexture/texture_009': grain(
    (x, y) => clamp(grit(x, y) * 0.5 + tooth(x, y) * 0.38 + large(x, y) * 0.12),
    512,
  ),
  'bgTexture/texture_127': grain(weave(32, 127, 0.35), 512),
  'bgTexture/texture_28': grain((x, y) => clamp(middle(x, y) * 0.65 + small(x, y) * 0.35)),
  'bgTexture/texture_29': grain(weave(56, 29, 0.6), 512),
  'bgTexture/texture_35': grain(
    (
      (rings: Field) => (x, y) =>
        clamp(wave(x * 12 + large(x, y) * 0.9) * 0.4 + rings(y, x) * 0.65 - 0.02)
    )(specks(0.012, 35, 16)),
  ),
  'bgTexture/texture_36': grain((x, y) => clamp(small(x, y) * 0.35 + large(x, y) * 0.45 + fine(x, y) * 0.2)),
  'bgTexture/texture_5001': grain((x, y) => {
    // Each point becomes a bump: 1.15 at the point itself, which is cut to 1, and 0.6 at half a
    // cell away, before the noise is added.
    const [near] = cells(x, y, 34, 5001);
    return clamp(1.15 - near * 1.1 + (middle(x, y) - 0.5) * 0.5 + (fine(x, y) - 0.5) * 0.2);
  }),
  'bgTexture/texture_5002': grain((x, y) => mix(0.4, 1, fine(x, y) * 0.6 + middle(x, y) * 0.4)),
  'bgTexture/texture_5003': grain((x, y) =>
    clamp((middle(x, y) - 0.5) * 0.9 + (large(x, y) - 0.5) * 0.5 + (fine(x, y) - 0.5) * 0.3 + 0.5),
  ),
  'bgTexture/texture_5004': grain(
    (x, y) => clamp(wave(y * 40) * 0.45 + small(x, y) * 0.5 + 0.05 - 0.3 * (1 - wave(x * 4) ** 0.1)),
    512,
  ),
  'bgTexture/texture_5005': grain(
    (
      (hairs: Field) => (x, y) =>
        clamp((hairs(x, y) - 0.35) * 1.1 + fine(x, y) * 0.3)
    )(fibres(0.009, 5005, 9)),
  ),
  'bgTexture/texture_5006': grain(
    (
      (hairs: Field) => (x, y) =>
        clamp(hairs(x, y) * 0.6 + large(x, y) * 0.35)
    )(fibres(0.014, 5006, 6)),
  ),
  // Cloth and surfaces
  'bgTexture/texture_5008': grain(weave(20, 5008, 0.5), 512),
  'bgTexture/texture_5009': grain(
    (x, y) => raised(wave((x + y) * 36) * 0.75 + small(x, y) * 0.35 - 0.05, 0.15, 0.6),
    512,
  ),
  'bgTexture/texture_5052': grain((x, y) => {
    // Shifting x by noise bends the borders of the cells, here by up to 0.66 of a cell. The shift
    // is seamless too, so the tile stays seamless.
    const [near, second] = cells(x + large(x, y) * 0.03, y, 22, 5052);
    return raised(second - near + fine(x, y) * 0.1, 0.04, 0.3);
  }),
  'bgTexture/texture_5056': grain((x, y) =>
    raised(Math.abs(huge(x, y) + (middle(x, y) - 0.5) * 0.3 - 0.5) * 4 + large(x, y) * 0.2, 0.02, 0.5),
  ),
  'bgTexture/texture_5059': grain(
    (
      (ridges: Field) => (x, y) =>
        clamp(ridges(y, x) * 0.8 + small(x, y) * 0.2)
    )(specks(0.03, 5059, 6)),
  ),
  'bgTexture/texture_5063': grain(
    (
      (strokes: Field) => (x, y) =>
        strokes(x, y + huge(x, y) * 0.05)
    )(specks(0.01, 5063, 30)),
  ),
  // Pigment of a wash, which settles in the pores of the paper
  'bgTexture/texture_5067': grain(
    (x, y) => clamp(huge(x, y) * 0.4 + large(x, y) * 0.2 + fine(x, y) * 0.25 + tooth(x, y) * 0.15),
    512,
  ),
  'bgTexture/texture_5068': grain((x, y) => {
    // Pits around the points, down to 0.05. Their radius follows the coarse noise: the fade runs
    // from 0.12 to 0.3 of a cell where that is 0, and from 0.37 to 0.55 where it is 1.
    const [near] = cells(x, y, 24, 5068);
    return 1 - 0.95 * (1 - smoothstep(0.12 + 0.25 * large(x, y), 0.3 + 0.25 * large(x, y), near));
  }),
  'bgTexture/texture_5070': grain((x, y) => {
    // A grid turned by 45 degrees, with a low dot in the middle of each square. Moving x or y by 1
    // changes both numbers by 24, so it is seamless.
    const [u, v] = [(x + y) * 24, (x - y) * 24];
    return smoothstep(0.1, 0.35, Math.hypot(around(u, 1) - 0.5, around(v, 1) - 0.5));
  }, 512),
  'bgTexture/texture_5073': grain(
    (x, y) => raised(Math.min(wave((x + y) * 30), wave((x - y) * 30) + 0.3) + small(x, y) * 0.25, 0.08, 0.5),
    512,
  ),
  // Patterns to stamp into a stroke
  'texture/texture_5073': grain(
    (x, y) => raised(Math.min(wave((x + y) * 20), wave((x - y) * 20) + 0.2) + middle(x, y) * 0.25, 0.08, 0.5),
    512,
  ),
  'texture/watercolor-bloom': grain((x, y) => {
    // Reaches 1 where the scaled noise crosses a whole number, which draws contour lines, at about
    // 0.45 and 0.91 of the coarse noise. The finer noise makes them waver.
    const tide = Math.abs(around(huge(x, y) * 2.2 + (middle(x, y) - 0.5) * 0.12, 1) - 0.5) * 2;
    return clamp(0.35 + 0.45 * large(x, y) + 0.35 * smoothstep(0.7, 1, tide) + 0.15 * (fine(x, y) - 0.5));
  }),
  'texture/未标题-1': grain(fine),
  'texture/未标题-2': grain((x, y) => {
    const [near, second] = cells(x, y, 9, 2);
    return raised(second - near + (small(x, y) - 0.5) * 0.08, 0.015, 0.06);
  }),
  'texture/未标题-3': grain((x, y) => {
    // Bricks, 8 in a row and 16 rows, with every other row shifted by half a brick. The number of
    // rows has to be even for the shift to match across the seam.
    const [column, row] = [x * 8 + (Math.floor(y * 16) % 2) / 2, y * 16];
    // The distance to the nearest joint, in brick widths. A row is half as high as a brick is
    // wide, so its distance is halved to make both kinds of joint equally thick.
    const gap = Math.min(0.5 - Math.abs(around(column, 1) - 0.5), (0.5 - Math.abs(around(row, 1) - 0.5)) / 2);
    return smoothstep(0.02, 0.07, gap) * mix(0.7, 1, small(x, y));
  }, 512),
  'texture/未标题-4': grain((x, y) => {
    const row = y * 14;
    // Overlapping scales: u is measured from the middle of a column and v from the top of a row.
    // Halving v corrects for rows half as high as the columns are wide, so the line at a distance
    // of 0.48 is a true arc.
    const [u, v] = [around(x * 7 + (Math.floor(row) % 2) / 2, 1) - 0.5, around(row, 1)];
    return mix(0.1, 1, smoothstep(0.03, 0.14, Math.abs(Math.hypot(u, v * 0.5) - 0.48))) * mix(0.75, 1, 1 - v);
  }, 512),
  'texture/未标题-5': grain((x, y) => {
    // The shift goes down and up by half a row within each column, which bends the rows into a
    // zigzag.
    const [u, v] = [x * 16, y * 16 + Math.abs(around(x * 16, 1) - 0.5)];
    return raised(
      Math.sin(around(v, 1) * Math.PI) * (1 - smoothstep(0.4, 0.5, Math.abs(around(u, 1) - 0.5)) * 0.6) +
        (fine(x, y) - 0.5) * 0.25,
      0.15,
      0.7,
    );
  }, 512),
  'texture/未标题-6': grain((x, y) => {
    // Reading the same noise with x and y swapped gives a second, different shift without
    // computing more noise.
    const [near, second] = cells(x + large(x, y) * 0.05, y + large(y, x) * 0.05, 8, 6);
    return mix(1, 0.1, 1 - smoothstep(0.04, 0.2, second - near));
  }),
  'texture/未标题-7': grain((x, y) => smoothstep(0.25, 0.55, large(x, y) * 0.55 + small(x, y) * 0.45)),
  'texture/未标题-8': grain(
    (
      (hairs: Field) => (x, y) =>
        hairs(y + large(x, y) * 0.03, x)
    )(specks(0.009, 8, 12)),
  ),
  'texture/未标题-9': grain((x, y) => {
    // A ring around each point: 0.05 between 0.4 and 0.46 of a cell, and 1 inside 0.36 and beyond
    // 0.5. Where two rings would overlap, the nearer point decides.
    const [near] = cells(x, y, 12, 9);
    return 1 - 0.95 * smoothstep(0.36, 0.4, near) * (1 - smoothstep(0.46, 0.5, near));
  }),
  'texture/未标题-10': grain((x, y) =>
    raised(Math.abs(middle(x, y) - 0.5) * 2.2 + small(x, y) * 0.15, 0.1, 0.45),
  ),
};

// Pictures to files

/** Stretches the values to the full range, with the high median that the app expects of textures. */
function normalize(values: Float32Array): void {
  // Sorts a copy, because the order of the values is their place in the image. They must not all
  // be equal, or the range below would be 0.
  const sorted = values.toSorted();
  const [least, most] = [sorted[0]!, sorted.at(-1)!];
  const middle = (sorted[sorted.length >> 1]! - least) / (most - least);
  // The power that lifts the median to 0.66 and leaves 0 and 1 in place. A median of 0.5 needs
  // about 0.6, which also turns 0.25 into 0.44. Higher medians stay as they are.
  const power = middle < 0.66 ? Math.log(0.66) / Math.log(middle) : 1;
  for (const [index, value] of values.entries()) values[index] = ((value - least) / (most - least)) ** power;
}

/**
 * Any part of a name will do, so `blur_1` picks blur_10, blur_100 and brush_paint_blur_128.
 * Without arguments, all images are made.
 */
const wanted = process.argv.slice(2);
for (const [name, picture] of Object.entries({ ...heads, ...textures })) {
  if (wanted.length && !wanted.some((part) => name.includes(part))) continue;
  const { field, side, levels } = await picture;
  const values = Float32Array.from({ length: side * side }, (_, index) => {
    // The centre of the pixel, from 0 to 1, with rows running down. Heads are stretched to their
    // own range: the first column of 128 is at -0.992.
    const [u, v] = [((index % side) + 0.5) / side, (Math.floor(index / side) + 0.5) / side];
    return clamp(name in heads ? field(u * 2 - 1, v * 2 - 1) : field(u, v));
  });
  if (name in textures) normalize(values);
  // Filled with 255, which makes all pixels white. Only the alpha byte is replaced below.
  const pixels = Buffer.alloc(side * side * 4, 255);
  for (const [index, value] of values.entries()) {
    // Rounds to one of the levels and spreads them over 0 to 255. With 16 levels, 0.5 becomes step
    // 8 of 15, which is 136. The buffer drops any fraction.
    pixels[index * 4 + 3] = (Math.round(value * (levels - 1)) * 255) / (levels - 1);
  }
  const file = `src/assets/brushes/${name}.png`;
  mkdirSync(dirname(file), { recursive: true });
  // White with at most 255 levels of alpha fits into a palette of 256 entries, so the palette
  // needs no dithering, which would add grain.
  await sharp(pixels, { raw: { width: side, height: side, channels: 4 } })
    .png({ palette: true, quality: 100, effort: 10, dither: 0, compressionLevel: 9 })
    .toFile(file);
}
