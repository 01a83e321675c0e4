/* Image processing on planes: one number for each pixel, row by row. */

export type Plane = Float32Array;

/**
 * Picture extends this, so a picture can be passed wherever a plane needs its dimensions. A plane
 * must hold width * height values, since pixel i lies at x = i % width in row floor(i / width).
 */
export interface Size {
  readonly width: number;
  readonly height: number;
}

/** RGBA, not premultiplied. */
export interface Picture extends Size {
  /**
   * Only the reference is readonly: callers fill the bytes in place. Writes are rounded and
   * limited to 0 to 255.
   */
  readonly data: Uint8ClampedArray;
}

/**
 * Channels on the scale of 0 to 255, but not necessarily whole: a paper colour multiplied by a
 * shade is passed as one too.
 */
export type Rgb = readonly [red: number, green: number, blue: number];

/**
 * All bytes start at 0, so pixels that nobody paints stay transparent. The array owns its whole
 * buffer, which lets a caller view it as one 32-bit word for each pixel.
 */
export const clearPicture = ({ width, height }: Size): Picture => ({
  width,
  height,
  data: new Uint8ClampedArray(width * height * 4),
});

/**
 * NaN passes through, as neither Math.min nor Math.max removes it.
 */
export const clamp = (value: number, least = 0, most = 1) => Math.min(most, Math.max(least, value));

/** Rises smoothly from 0 to 1 between two values. */
export function smoothStep(from: number, to: number, value: number): number {
  // The two limits must differ, or this divides by zero. Halfway between them t is 0.5, and the
  // result 0.25 * 2 = 0.5.
  const t = clamp((value - from) / (to - from));
  return t * t * (3 - 2 * t);
}

/** Radii and areas are given for pictures of 1360 pixels. This is a picture's size relative to that. */
export const scaleOf = ({ width, height }: Size) => Math.max(width, height) / 1360;

/**
 * Hands the channels over as 0 to 1, unlike colorAt, and ignores alpha. Exactly three arguments
 * are passed, so Math.max and Math.min can serve as `valueOf`.
 */
export function planeOf(
  picture: Picture,
  valueOf: (red: number, green: number, blue: number) => number,
): Plane {
  const { width, height, data } = picture;
  const plane = new Float32Array(width * height);
  for (let i = 0, at = 0; i < plane.length; i += 1, at += 4) {
    plane[i] = valueOf(data[at]! / 255, data[at + 1]! / 255, data[at + 2]! / 255);
  }
  return plane;
}

/**
 * The weights add up to 1, so the result has the scale of the input: 0 to 1 inside planeOf, 0 to
 * 255 for raw bytes.
 */
export const brightness = (red: number, green: number, blue: number) =>
  0.3 * red + 0.59 * green + 0.11 * blue;

/** Three box blurs, which come close to a Gaussian. */
export function blur(plane: Plane, size: Size, radius: number): Plane {
  let result = plane;
  const reach = Math.round(radius);
  // Returns the plane itself, not a copy, so a caller must not write to the result as if it were
  // its own.
  if (reach < 1) return plane;
  // A radius of 34 gives three passes with a reach of 20, each over squares 41 pixels wide.
  for (let pass = 0; pass < 3; pass += 1) result = mean(result, size, Math.max(1, Math.round(reach / 1.7)));
  return result;
}

/** The mean of the square around each pixel. */
export function mean(plane: Plane, { width, height }: Size, reach: number): Plane {
  // A square's mean is split into two running sums, first along the rows and then down the
  // columns, so the cost per pixel hardly depends on the reach.
  const rows = new Float32Array(plane.length);
  for (let y = 0; y < height; y += 1) meanOfRow(plane, rows, y * width, width, reach);
  const result = new Float32Array(plane.length);
  // Summing all columns at once is faster than one by one, which misses the CPU cache at each step.
  const sums = new Float64Array(width);
  // Stands in for rows above and below the picture, so that adding or subtracting them changes
  // nothing.
  const none = new Float32Array(width);
  const rowAt = (y: number) => (y >= 0 && y < height ? rows.subarray(y * width, (y + 1) * width) : none);
  // The rounds with a negative y only collect the first `reach` rows. Row 0 then adds the last row
  // of its window like the others.
  for (let y = -reach; y < height; y += 1) {
    const [next, last] = [rowAt(y + reach), rowAt(y - reach - 1)];
    if (y < 0) {
      for (let x = 0; x < width; x += 1) sums[x]! += next[x]!;
      continue;
    }
    // Divides by the rows that really lie in the window, so edges don't darken. With height 10 and
    // reach 2, row 0 has 2 - 0 + 1 = 3 rows.
    const part = 1 / (Math.min(height - 1, y + reach) - Math.max(0, y - reach) + 1);
    const to = result.subarray(y * width, (y + 1) * width);
    for (let x = 0; x < width; x += 1) {
      const sum = sums[x]! + next[x]! - last[x]!;
      sums[x] = sum;
      to[x] = sum * part;
    }
  }
  return result;
}

function meanOfRow(from: Plane, to: Plane, start: number, width: number, reach: number): void {
  const end = start + width;
  let sum = 0;
  // Starts with all but the last value of the first window; the loop below adds that one.
  for (let i = start; i < Math.min(end, start + reach); i += 1) sum += from[i]!;
  const whole = 1 / (2 * reach + 1);
  for (let i = start; i < end; i += 1) {
    const [first, last] = [i - reach, i + reach];
    // The window lies wholly inside the row and has a predecessor to drop, so the count is fixed.
    // Near the ends, the slower path below checks each side and counts the values present.
    if (first > start && last < end) {
      sum += from[last]! - from[first - 1]!;
      to[i] = sum * whole;
      continue;
    }
    if (last < end) sum += from[last]!;
    if (first > start) sum -= from[first - 1]!;
    to[i] = sum / (Math.min(end - 1, last) - Math.max(start, first) + 1);
  }
}

/** The highest or lowest value of the square around each pixel. */
export function extreme(plane: Plane, size: Size, reach: number, pick: 'highest' | 'lowest'): Plane {
  // As in blur, the same plane comes back, not a copy.
  if (reach < 1) return plane;
  const { width, height } = size;
  // The extreme of a square is the extreme of its rows' extremes. Transposing lets the same row
  // code handle the columns, and the second transpose, with the sides swapped, restores the
  // layout. Callers take 'highest' and then 'lowest' to remove dark details narrower than the
  // window while wide dark areas keep their size.
  const transposed = transpose(extremeOfRows(plane, width, height, reach, pick), width, height);
  return transpose(extremeOfRows(transposed, height, width, reach, pick), height, width);
}

function transpose(plane: Plane, width: number, height: number): Plane {
  const result = new Float32Array(plane.length);
  // Works in tiles to keep reads and writes close together in memory. The size affects speed only.
  const block = 32;
  for (let top = 0; top < height; top += block) {
    for (let left = 0; left < width; left += block) {
      for (let y = top; y < Math.min(height, top + block); y += 1) {
        for (let x = left; x < Math.min(width, left + block); x += 1)
          result[x * height + y] = plane[y * width + x]!;
      }
    }
  }
  return result;
}

/**
 * Takes the running extreme of each stretch as long as the window, from both ends. A window is the end of one stretch
 * and the start of the next, so two lookups are enough.
 */
function extremeOfRows(plane: Plane, width: number, height: number, reach: number, pick: string): Plane {
  // The lowest value is found as the highest of the negated values, and negated back at the end.
  const sign = pick === 'highest' ? 1 : -1;
  const span = 2 * reach + 1;
  // Room for `reach` extra places on both sides, rounded up to whole stretches. Width 10 and reach
  // 2 give a span of 5 and ceil(14 / 5) * 5 = 15 places.
  const length = Math.ceil((width + 2 * reach) / span) * span;
  const [line, left, right] = [new Float32Array(length), new Float32Array(length), new Float32Array(length)];
  const result = new Float32Array(plane.length);
  for (let y = 0; y < height; y += 1) {
    // Places outside the row can't win, so windows at the edges use only real pixels.
    line.fill(-Infinity);
    for (let x = 0; x < width; x += 1) line[x + reach] = sign * plane[y * width + x]!;
    for (let start = 0; start < length; start += span) {
      let highest = -Infinity;
      for (let i = start; i < start + span; i += 1) {
        if (line[i]! > highest) highest = line[i]!;
        left[i] = highest;
      }
      highest = -Infinity;
      for (let i = start + span - 1; i >= start; i -= 1) {
        if (line[i]! > highest) highest = line[i]!;
        right[i] = highest;
      }
    }
    // The window of pixel x is line[x] to line[x + span - 1]. With a span of 5, pixel 3 needs
    // places 3 to 7: right[3] covers 3 and 4, left[7] covers 5 to 7.
    for (let x = 0; x < width; x += 1)
      result[y * width + x] = sign * Math.max(right[x]!, left[x + span - 1]!);
  }
  return result;
}

/** The distance from each pixel to the nearest set one, up to a limit. */
export function distances(isSet: Uint8Array, { width, height }: Size, limit = 255): Plane {
  const [straight, slanted] = [1, Math.SQRT2];
  const plane = new Float32Array(isSet.length);
  // Values only fall from here, so the limit is also the result where no set pixel is near, or
  // none exists.
  for (let i = 0; i < plane.length; i += 1) plane[i] = isSet[i] ? 0 : limit;
  const pass = (y: number, x: number, back: number) => {
    const i = y * width + x;
    let nearest = plane[i]!;
    if (nearest === 0) return;
    const nextRow = y + back;
    if (x + back >= 0 && x + back < width) nearest = Math.min(nearest, plane[i + back]! + straight);
    if (nextRow >= 0 && nextRow < height) {
      const above = i + back * width;
      nearest = Math.min(nearest, plane[above]! + straight);
      if (x > 0) nearest = Math.min(nearest, plane[above - 1]! + slanted);
      if (x < width - 1) nearest = Math.min(nearest, plane[above + 1]! + slanted);
    }
    plane[i] = nearest;
  };
  // The first pass carries distances right and down, the second left and up. Each must run in this
  // order, since it builds on neighbours it has just updated. Paths consist of straight and
  // diagonal steps, so an offset of (2, 1) counts as 2.41 instead of 2.24.
  for (let y = 0; y < height; y += 1) for (let x = 0; x < width; x += 1) pass(y, x, -1);
  for (let y = height - 1; y >= 0; y -= 1) for (let x = width - 1; x >= 0; x -= 1) pass(y, x, 1);
  return plane;
}

/** Visits each connected part. `belongs` may exclude a pixel, given the neighbour from which it was reached. */
export function eachPart(
  { width, height }: Size,
  isIn: (i: number) => boolean,
  visit: (pixels: Int32Array) => void,
  belongs: (from: number, to: number) => boolean = () => true,
): void {
  const seen = new Uint8Array(width * height);
  const queue = new Int32Array(width * height);
  for (let start = 0; start < seen.length; start += 1) {
    if (seen[start] || !isIn(start)) continue;
    let end = 1;
    queue[0] = start;
    // Marked when queued, not when processed, so no pixel enters twice and the queue can't
    // overflow.
    seen[start] = 1;
    for (let next = 0; next < end; next += 1) {
      const i = queue[next]!;
      const x = i % width;
      // Keeps the neighbours in the same row range, as index i + 1 at the right edge would be the
      // start of the next row. Diagonal neighbours count as connected.
      const [left, right] = [x > 0 ? -1 : 0, x < width - 1 ? 1 : 0];
      for (let row = i - width; row <= i + width; row += width) {
        if (row < 0 || row >= seen.length) continue;
        for (let j = row + left; j <= row + right; j += 1) {
          if (seen[j]) continue;
          // A pixel refused here stays unseen, so another neighbour may still take it, or it
          // starts a part of its own.
          if (!isIn(j) || !belongs(i, j)) continue;
          seen[j] = 1;
          queue[end] = j;
          end += 1;
        }
      }
    }
    // This is a view of a queue that the next part overwrites: a visitor that keeps the pixels
    // must copy them.
    visit(queue.subarray(0, end));
  }
}

/** The brightness of the paper at each pixel. It varies: scans and photographs of a page have shadows. */
export function paperOf(plane: Plane, size: Size): Plane {
  const { values, small } = brightestParts(plane, size);
  // Counted in small cells, not pixels: at a scale of 1, 60 / 8 is rounded to 8. Spreading the
  // brightest cells covers dark areas that fill whole cells, and the blur softens the steps.
  const reach = Math.max(2, Math.round((60 * scaleOf(size)) / partSide));
  return enlarge(blur(extreme(values, small, reach, 'highest'), small, reach), small, size);
}

const partSide = 8;

/** A small version in which thin dark lines are gone. */
function brightestParts(
  plane: Plane,
  { width, height }: Size,
): { readonly values: Plane; readonly small: Size } {
  // Rounded up, so a partly filled cell at the right or bottom edge still gets a value.
  const small = { width: Math.ceil(width / partSide), height: Math.ceil(height / partSide) };
  const values = new Float32Array(small.width * small.height);
  for (let y = 0; y < height; y += 1) {
    const row = Math.floor(y / partSide) * small.width;
    for (let x = 0; x < width; x += 1) {
      const at = row + Math.floor(x / partSide);
      values[at] = Math.max(values[at]!, plane[y * width + x]!);
    }
  }
  return { values, small };
}

function enlarge(plane: Plane, from: Size, to: Size): Plane {
  const result = new Float32Array(to.width * to.height);
  const [stepX, stepY] = [from.width / to.width, from.height / to.height];
  for (let y = 0; y < to.height; y += 1) {
    // Aligns pixel centres with cell centres before interpolating. For 16 rows from 2 cells, row 4
    // lies at 4.5 / 8 - 0.5 = 0.0625, and rows 0 to 3 are clamped to cell 0.
    const rowAt = clamp((y + 0.5) * stepY - 0.5, 0, from.height - 1);
    const top = Math.floor(rowAt);
    const down = rowAt - top;
    const [upper, lower] = [top * from.width, Math.min(top + 1, from.height - 1) * from.width];
    for (let x = 0; x < to.width; x += 1) {
      const columnAt = clamp((x + 0.5) * stepX - 0.5, 0, from.width - 1);
      const left = Math.floor(columnAt);
      const right = Math.min(left + 1, from.width - 1);
      const across = columnAt - left;
      result[y * to.width + x] =
        (plane[upper + left]! * (1 - across) + plane[upper + right]! * across) * (1 - down) +
        (plane[lower + left]! * (1 - across) + plane[lower + right]! * across) * down;
    }
  }
  return result;
}

/**
 * Outside the picture the channels are undefined. Their distance is then NaN, which fails every
 * comparison, so growth that tests a distance with > stops there.
 */
export const colorAt = ({ data }: Picture, i: number): Rgb => [
  data[i * 4]!,
  data[i * 4 + 1]!,
  data[i * 4 + 2]!,
];

/**
 * The sum of the channel differences, from 0 to 765 for byte colours. Callers' tolerances are on
 * this scale.
 */
export const distance = (a: Rgb, b: Rgb) =>
  Math.abs(a[0] - b[0]) + Math.abs(a[1] - b[1]) + Math.abs(a[2] - b[2]);

/** The most frequent colour. Similar ones are counted together. */
export function commonest(
  picture: Picture,
  isMeant: (i: number) => boolean = () => true,
  pixels?: Int32Array,
): Rgb | undefined {
  const sums = new Map<number, [count: number, red: number, green: number, blue: number]>();
  const count = pixels?.length ?? picture.width * picture.height;
  // Looks at roughly 20,000 pixels or somewhat more, evenly spaced. The result is undefined if
  // `isMeant` accepts none of those.
  const step = Math.max(1, Math.floor(count / 20_000));
  for (let n = 0; n < count; n += step) {
    const i = pixels?.[n] ?? n;
    if (!isMeant(i)) continue;
    const [red, green, blue] = colorAt(picture, i);
    // Keeps the upper four bits of each channel: (250, 130, 17) becomes 15, 8, 1. The sums keep
    // the full values, so the answer is the group's mean and not a rounded colour.
    const key = ((red >> 4) << 8) | ((green >> 4) << 4) | (blue >> 4);
    const sum = sums.get(key) ?? [0, 0, 0, 0];
    sums.set(key, [sum[0] + 1, sum[1] + red, sum[2] + green, sum[3] + blue]);
  }
  let best: readonly [number, number, number, number] | undefined;
  for (const sum of sums.values()) if (!best || sum[0] > best[0]) best = sum;
  return (
    best && [Math.round(best[1] / best[0]), Math.round(best[2] / best[0]), Math.round(best[3] / best[0])]
  );
}

/** Whether a picture has so many tones that neither lines nor single dabs can be found in it. */
export const isPainted = (picture: Picture) => hasManyColors(picture) || hasManyGreys(picture);

/** Counts only greys that change within a short distance, unlike those of lines and of shadows on paper. */
function hasManyGreys(picture: Picture): boolean {
  const tonesOf = (pick: (...channels: number[]) => number) => {
    const { values, small } = brightestParts(planeOf(picture, pick), picture);
    // Closes dark remains in the cells, so lines that survived the shrinking don't count as grey
    // areas.
    return { small, tones: extreme(extreme(values, small, 1, 'highest'), small, 1, 'lowest') };
  };
  const { small, tones } = tonesOf(Math.max);
  const { tones: darkest } = tonesOf(Math.min);
  const around = blur(tones, small, Math.max(2, Math.round((40 * scaleOf(picture)) / partSide)));
  // Grey means a small gap between the strongest and weakest channel: 0.6 with 0.5 counts, 0.6
  // with 0.3 doesn't.
  const isGrey = (tone: number, i: number) => tone > 0.25 && tone < 0.85 && tone - darkest[i]! < 0.2;
  const changing = tones.filter((tone, i) => isGrey(tone, i) && Math.abs(tone - around[i]!) > 0.05);
  return changing.length > 0.08 * tones.length;
}

function hasManyColors(picture: Picture): boolean {
  const { width, height } = picture;
  const paper = commonest(picture)!;
  const near = Math.max(1, Math.round(8 * scaleOf(picture)));
  let [strokes, seen] = [0, 0];
  for (let i = 0; i < width * height; i += 7) {
    seen += 1;
    const color = colorAt(picture, i);
    // Paper in a shadow has the same hue, and so have pencil and ink.
    const shade = Math.max(...color) / Math.max(1, ...paper);
    // Scales the paper to the pixel's brightness first. On paper of (240, 240, 220), a pixel of
    // (120, 120, 110) has shade 0.5 and distance 0, so it is skipped.
    if (distance(color, [shade * paper[0], shade * paper[1], shade * paper[2]]) <= 40) continue;
    const next = [i + near, i + near * width];
    // Only a change of colour to the right or below counts, so the inside of a large flat dab adds
    // nothing.
    if (next.some((other) => other < width * height && distance(color, colorAt(picture, other)) > 60))
      strokes += 1;
  }
  return strokes > 0.1 * seen;
}
