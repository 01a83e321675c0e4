/*
 * Recolours a picture after reference pictures, and composes a three-part sheet of views of one
 * figure. For recolouring, the weighted colour statistics of both sides are measured first, then
 * each pixel is moved from its own mean to the wanted one and blended by its weight. For the
 * sheet, pictures are cut out, fitted into thirds and drawn over white. The alpha that the cutting
 * leaves behind carries through: it decides which pixels are blended, and where the outline of the
 * back runs. The input pictures are not changed.
 */
import {
  brightness,
  clamp,
  clearPicture,
  colorAt,
  distance,
  smoothStep,
  type Picture,
  type Size,
} from './planes.ts';

type Triple = [number, number, number];

/** Converts to opponent colours: brightness, red against green, and yellow against blue. */
function opponent(red: number, green: number, blue: number): Triple {
  return [brightness(red, green, blue), red - green, (red + green) / 2 - blue];
}

/**
 * Undoes `opponent`, as long as `brightness` weighs red by 0.3, blue by 0.11 and green by the rest
 * up to 1. For example, (0.5, 0.2, 0.1) gives green 0.44, then red 0.64 and blue 0.44.
 */
function fromOpponent(light: number, red: number, yellow: number): Triple {
  const green = light - 0.3 * red - 0.11 * (red / 2 - yellow);
  return [green + red, green, green + red / 2 - yellow];
}

/** How much a pixel counts for a picture's colours. Bare paper doesn't count. */
const weightOf = (red: number, green: number, blue: number) =>
  smoothStep(
    0.02,
    0.16,
    Math.max(1 - brightness(red, green, blue), Math.max(red, green, blue) - Math.min(red, green, blue)),
  );

/** The mean and the standard deviation of the opponent colours. */
function statisticsOf(pictures: readonly Picture[]): { readonly means: Triple; readonly spreads: Triple } {
  // Not zero, so that pictures without any counted pixel give means of 0 instead of NaN.
  let total = 1e-6;
  const sums: Triple = [0, 0, 0];
  const squares: Triple = [0, 0, 0];
  for (const { data } of pictures) {
    // Every fourth pixel is enough for statistics.
    for (let at = 0; at < data.length; at += 16) {
      const rgb = [data[at]! / 255, data[at + 1]! / 255, data[at + 2]! / 255] as const;
      const weight = weightOf(...rgb);
      total += weight;
      opponent(...rgb).forEach((value, part) => {
        sums[part]! += weight * value;
        squares[part]! += weight * value * value;
      });
    }
  }
  const means = sums.map((sum) => sum / total) as Triple;
  // The lower bound absorbs rounding below zero and keeps each spread at 0.01 or more, since
  // `takeColours` divides by it.
  const spreads = squares.map((sum, part) =>
    Math.sqrt(Math.max(1e-4, sum / total - means[part]! ** 2)),
  ) as Triple;
  return { means, spreads };
}

/** Shifts a picture's colours towards those of the references. Paper stays white. */
export function takeColours(picture: Picture, references: readonly Picture[], strength: number): Picture {
  const [own, wanted] = [statisticsOf([picture]), statisticsOf(references)];
  // The limits keep nearly uniform pictures from being exaggerated: spreads of 0.2 wanted and 0.05
  // own would give 4, but 1.8 is used.
  const factors = own.spreads.map((spread, part) =>
    clamp(wanted.spreads[part]! / spread, 0.5, 1.8),
  ) as Triple;
  const { width, height, data } = picture;
  const result = new Uint8ClampedArray(data.length);
  for (let at = 0; at < data.length; at += 4) {
    const rgb = [data[at]! / 255, data[at + 1]! / 255, data[at + 2]! / 255] as const;
    const [light, red, yellow] = opponent(...rgb);
    const moved = (value: number, part: number) =>
      wanted.means[part]! + (value - own.means[part]!) * factors[part]!;
    const share = strength * weightOf(...rgb);
    // Changing the brightness fully would flatten the drawing.
    const next = fromOpponent((light + moved(light, 0)) / 2, moved(red, 1), moved(yellow, 2));
    // Mixed values may leave the range 0 to 255; the clamped array cuts them off and rounds them.
    for (let part = 0; part < 3; part += 1)
      result[at + part] = 255 * (rgb[part]! * (1 - share) + next[part]! * share);
    result[at + 3] = 255;
  }
  return { width, height, data: result };
}

const sheetColor = [255, 255, 255] as const;
const guideColor = [196, 206, 222] as const;

/**
 * A sheet for drawing a figure's three views: the front on the left, guide lines at its main heights, and the outline
 * of its back on the right. Further pictures of the figure fill the middle and the right.
 */
export function turnaroundSheet(pictures: readonly Picture[], size: Size): Picture {
  const sheet = clearPicture(size);
  // The sheet must be opaque before anything is drawn, because `draw` blends with its colours and
  // leaves its alpha alone.
  for (let i = 0; i < size.width * size.height; i += 1) sheet.data.set([...sheetColor, 255], i * 4);
  const figures = pictures.slice(0, 3).map(cutOut);
  const room = { width: Math.floor(size.width / 3), height: size.height };
  const margin = Math.round(size.height * 0.08);
  // Needs at least one picture, the front.
  const front = place(figures[0]!, room, margin);
  // Guides and outline need a figure without its background.
  const isCutOut = figures[0] !== pictures[0];
  for (const part of isCutOut ? [0, 0.14, 0.38, 0.55, 0.78, 1] : []) {
    const y = Math.round(front.top + part * (front.height - 1));
    // Drawn before the figures, which therefore cover the guides.
    for (let x = margin >> 1; x < size.width - (margin >> 1); x += 1)
      sheet.data.set(guideColor, (y * size.width + x) * 4);
  }
  draw(sheet, figures[0]!, front, 0, false);
  if (figures[1]) draw(sheet, figures[1], place(figures[1], room, margin), room.width, false);
  if (figures[2]) draw(sheet, figures[2], place(figures[2], room, margin), 2 * room.width, false);
  else if (isCutOut) draw(sheet, figures[0]!, front, 2 * room.width, true);
  return sheet;
}

/**
 * `left` counts from the edge of the figure's third, not of the sheet; `draw` adds the third's own
 * offset.
 */
interface Place extends Size {
  readonly left: number;
  readonly top: number;
}

function place(figure: Size, room: Size, margin: number): Place {
  // The figure keeps its proportions and stands on the bottom margin. With a room of 512 by 1000
  // and a margin of 80, a figure of 200 by 400 is scaled by 2.1 to 420 by 840, at left 46 and top
  // 80.
  const scale = Math.min((room.width - margin) / figure.width, (room.height - 2 * margin) / figure.height);
  const [width, height] = [Math.round(figure.width * scale), Math.round(figure.height * scale)];
  return { width, height, left: (room.width - width) >> 1, top: room.height - margin - height };
}

/** Removes a plain background, and crops to the figure. Returns the same picture if the background isn't plain. */
function cutOut(picture: Picture): Picture {
  const { width, height } = picture;
  // A copy, as the alpha is overwritten below.
  const data = picture.data.slice();
  const background = colorAt(picture, 0);
  const isBackground = (i: number) => distance(colorAt(picture, i), background) < 42;
  const waiting: number[] = [];
  for (let x = 0; x < width; x += 1) waiting.push(x, (height - 1) * width + x);
  for (let y = 0; y < height; y += 1) waiting.push(y * width, y * width + width - 1);
  // The top left pixel sets the background colour, and 85% of the border entries must be close to
  // it.
  if (waiting.filter(isBackground).length < 0.85 * waiting.length) return picture;
  // Spreads inwards from the border, so areas of the background's colour that the figure encloses
  // stay. An alpha of 0 also marks visited pixels, which ends the loop.
  while (waiting.length > 0) {
    const i = waiting.pop()!;
    if (data[i * 4 + 3] === 0 || !isBackground(i)) continue;
    data[i * 4 + 3] = 0;
    // The column checks stop the fill from wrapping into the neighbouring row.
    if (i % width > 0) waiting.push(i - 1);
    if (i % width < width - 1) waiting.push(i + 1);
    if (i >= width) waiting.push(i - width);
    if (i < (height - 1) * width) waiting.push(i + width);
  }
  let [left, top, right, bottom] = [width, height, -1, -1];
  for (let i = 0; i < width * height; i += 1) {
    if (data[i * 4 + 3] === 0) continue;
    const [x, y] = [i % width, Math.floor(i / width)];
    [left, top, right, bottom] = [
      Math.min(left, x),
      Math.min(top, y),
      Math.max(right, x),
      Math.max(bottom, y),
    ];
  }
  // Nothing is left of the figure, so the bounds still have their starting values.
  if (right < left) return picture;
  const figure = clearPicture({ width: right - left + 1, height: bottom - top + 1 });
  for (let y = 0; y < figure.height; y += 1) {
    const start = ((top + y) * width + left) * 4;
    figure.data.set(data.subarray(start, start + figure.width * 4), y * figure.width * 4);
  }
  return figure;
}

/** Draws the figure, or for its back the mirrored outline. */
function draw(sheet: Picture, figure: Picture, at: Place, left: number, isOutline: boolean): void {
  const step = figure.width / at.width;
  // Each sheet pixel averages a square of this side. At 900 pixels drawn 400 wide, the step is
  // 2.25 and the side 3; when enlarging, it is 1.
  const reach = Math.max(1, Math.ceil(step));
  const alphaAt = (x: number, y: number) =>
    x < 0 || y < 0 || x >= figure.width || y >= figure.height
      ? 0
      : figure.data[(y * figure.width + x) * 4 + 3]!;
  for (let y = 0; y < at.height; y += 1) {
    for (let x = 0; x < at.width; x += 1) {
      const to = ((at.top + y) * sheet.width + left + at.left + (isOutline ? at.width - 1 - x : x)) * 4;
      const sums = [0, 0, 0, 0];
      const [startX, startY] = [Math.floor(x * step), Math.floor(y * step)];
      for (let dy = 0; dy < reach; dy += 1) {
        for (let dx = 0; dx < reach; dx += 1) {
          const [px, py] = [
            Math.min(figure.width - 1, startX + dx),
            Math.min(figure.height - 1, startY + dy),
          ];
          const from = (py * figure.width + px) * 4;
          const alpha = figure.data[from + 3]! / 255;
          // Weighted by alpha, so the removed background doesn't tint the figure's rim.
          for (let part = 0; part < 3; part += 1) sums[part]! += figure.data[from + part]! * alpha;
          sums[3]! += alpha;
        }
      }
      const alpha = sums[3]! / reach ** 2;
      // Also avoids dividing by zero when the colours are averaged below.
      if (alpha === 0) continue;
      const far = 2 * reach;
      // A pixel is on the edge if the figure is transparent, or ends, at this distance in one of
      // four directions. Measured in figure pixels, it grows with the reduction, so the line stays
      // at least about two sheet pixels thick.
      const isEdge = [
        [far, 0],
        [-far, 0],
        [0, far],
        [0, -far],
      ].some(([dx, dy]) => alphaAt(startX + dx!, startY + dy!) === 0);
      const color = isOutline
        ? isEdge
          ? [74, 82, 102]
          : [236, 238, 243]
        : sums.slice(0, 3).map((sum) => sum / sums[3]!);
      for (let part = 0; part < 3; part += 1) {
        sheet.data[to + part] = sheet.data[to + part]! * (1 - alpha) + color[part]! * alpha;
      }
    }
  }
}
