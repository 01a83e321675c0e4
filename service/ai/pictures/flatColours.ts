import { cleanLines } from './cleanLines.ts';
import {
  clamp,
  clearPicture,
  colorAt,
  commonest,
  distance,
  distances,
  eachPart,
  extreme,
  paperOf,
  planeOf,
  scaleOf,
  smoothStep,
  type Picture,
  type Plane,
  type Rgb,
} from './planes.ts';

interface Dab {
  readonly color: Rgb;
  readonly pixels: Int32Array;
}

/**
 * Fills the shapes of a line drawing with colour, starting from the dabs that the user has painted in them. Gaps in the
 * lines don't leak; the strength says how wide they may be. Lines, and shapes without a dab, stay transparent, so the
 * result can lie above or below the drawing.
 */
export function flatColours(drawing: Picture, strength: number): Picture {
  if (!isSketch(drawing)) return fillShapes(drawing, strength);
  const { redrawn, shade } = redraw(drawing);
  return fillShapes(redrawn, strength, shade);
}

/** With a shade, the colours cover the drawing, and are darkened by it. */
function fillShapes(drawing: Picture, strength: number, shade?: Plane): Picture {
  const scale = scaleOf(drawing);
  // The brightest channel is dark only in ink, not in strong colours.
  const light = planeOf(drawing, Math.max);
  const background = paperOf(light, drawing);
  const ink = lineInk(light, background, drawing, scale);
  addThickLines(ink, light, background, drawing, scale);
  const { data } = drawing;
  const usual = commonest(drawing, (i) => ink[i]! > 0.6) ?? [0, 0, 0];
  // How colourful pure ink may be. The edges of a line are paler, so their colour is scaled up before it is compared.
  const mostColoured = (Math.max(...usual) - Math.min(...usual)) / (1 - Math.max(...usual) / 256) + 40;
  const isLine = new Uint8Array(ink.length);
  for (let i = 0; i < ink.length; i += 1) {
    if (ink[i]! <= 0.3) continue;
    // Don't mistake a thin dab of a dark colour for a line.
    const coloured = (255 * light[i]! - lowest(data, i)) / ink[i]!;
    if (light[i]! <= 0.25 || coloured <= mostColoured) isLine[i] = 1;
  }
  dropColouredStrokes(drawing, isLine, ink, usual, scale);
  const space = distances(isLine, drawing);
  const gap = Math.max(1.5, (2 + 10 * strength) * scale);
  const paper = commonest(drawing, (i) => space[i]! > 3 && lowest(drawing.data, i) > 170) ?? white;
  const { dabs, spilled, isClosedTo } = selectDabs(
    findDabs(drawing, paper, space, scale),
    drawing,
    space,
    gap,
    scale,
  );
  const owners = flow(drawing, space, dabs, gap, isClosedTo);
  fillCorners(drawing, owners, isLine, 400 * scale * scale);
  reachUnderLines(drawing, owners, isLine, Math.ceil(7 * scale));

  const result = clearPicture(drawing);
  const words = new Uint32Array(result.data.buffer);
  const paint = (i: number, [red, green, blue]: Rgb) => {
    if (shade) {
      result.data.set([red * shade[i]!, green * shade[i]!, blue * shade[i]!, 255], i * 4);
      return;
    }
    // Chosen so that, over the drawing, it looks like the colour with the line on top.
    const dark = space[i]! < 3 * scale + 1 ? ink[i]! : 0;
    result.data[i * 4] = red - 255 * dark;
    result.data[i * 4 + 1] = green - 255 * dark;
    result.data[i * 4 + 2] = blue - 255 * dark;
    result.data[i * 4 + 3] = 255 * (1 - dark);
  };
  const whole = dabs.map(({ color: [red, green, blue] }) => (255 << 24) | (blue << 16) | (green << 8) | red);
  for (let i = 0; i < owners.length; i += 1) {
    const owner = owners[i]!;
    if (owner === 0) continue;
    if (ink[i] === 0 && !shade) words[i] = whole[owner - 1]!;
    else paint(i, dabs[owner - 1]!.color);
  }
  for (const { pixels } of spilled) {
    // Includes its soft edge.
    const isEdge = (i: number) => !isLine[i] && !owners[i] && distance(colorAt(drawing, i), paper) > 4;
    for (const i of grow(drawing, pixels, Math.ceil(8 * scale), isEdge)) if (!owners[i]) paint(i, paper);
  }
  return result;
}

const white: Rgb = [255, 255, 255];

/** Whether a drawing has pale, grainy lines, or paper with shadows: a pencil sketch, or a scan. */
function isSketch(drawing: Picture): boolean {
  const { data, width } = drawing;
  const light = planeOf(drawing, Math.max);
  const paper = paperOf(light, drawing);
  let [lines, strong, pairs, uneven] = [0, 0, 0, 0];
  const far = Math.round(60 * scaleOf(drawing));
  for (let i = 0; i + far < light.length; i += 1) {
    if (light[i]! < 0.85 * paper[i]!) lines += 1;
    if (light[i]! < 0.4 * paper[i]!) strong += 1;
    if (i % 7 > 0 || i % width >= width - far) continue;
    pairs += 1;
    if (Math.abs(data[i * 4 + 1]! - data[(i + far) * 4 + 1]!) > 3) uneven += 1;
  }
  return strong < 0.1 * lines || uneven > 0.4 * pairs;
}

/** Draws a sketch's lines in ink on white paper, with the dabs. The shade says how light the pencil leaves each pixel. */
function redraw(sketch: Picture): { readonly redrawn: Picture; readonly shade: Plane } {
  const { width, height } = sketch;
  const paper = commonest(sketch, (i) => lowest(sketch.data, i) > 60) ?? white;
  const isDab = new Uint8Array(width * height);
  for (let i = 0; i < isDab.length; i += 1) {
    const color = colorAt(sketch, i);
    const tone = Math.max(...color) / Math.max(...paper);
    if (distance(color, [tone * paper[0], tone * paper[1], tone * paper[2]]) > 40) isDab[i] = 1;
  }
  // Dabs would look like lines, so paper takes their place.
  const near = distances(isDab, sketch, 4);
  const light = planeOf(sketch, Math.max).map((value, i) => (near[i]! < 3 ? 0 : value));
  const background = paperOf(light, sketch);
  const plain = { ...sketch, data: sketch.data.slice() };
  for (let i = 0; i < near.length; i += 1) {
    if (near[i]! < 3) plain.data.fill(250 * background[i]!, i * 4, i * 4 + 3);
  }
  const lines = cleanLines(plain, 0.5, 'lines alone');
  const redrawn = clearPicture(sketch);
  const shade = new Float32Array(isDab.length);
  for (let i = 0; i < isDab.length; i += 1) {
    const ink = lines.data[i * 4 + 3]! / 255;
    for (let c = 0; c < 3; c += 1) {
      redrawn.data[i * 4 + c] = isDab[i]
        ? sketch.data[i * 4 + c]!
        : 255 - ink * (255 - lines.data[i * 4 + c]!);
    }
    redrawn.data[i * 4 + 3] = 255;
    const dark = near[i]! < 3 ? 0 : clamp(1 - light[i]! / background[i]!);
    shade[i] = 1 - dark * smoothStep(0.08, 0.25, dark);
  }
  return { redrawn, shade };
}

/** Isolated strokes in another colour than the lines are dabs, not lines. Specks are remains of dabs. */
function dropColouredStrokes(
  drawing: Picture,
  isLine: Uint8Array,
  ink: Plane,
  usual: Rgb,
  scale: number,
): void {
  const [speck, largest] = [20 * scale * scale, 2500 * scale * scale];
  eachPart(
    drawing,
    (i) => isLine[i] === 1,
    (pixels) => {
      if (pixels.length > largest) return;
      let darkest = 0;
      for (const i of pixels) darkest = Math.max(darkest, ink[i]!);
      const core = pixels.filter((i) => ink[i]! > 0.85 * darkest);
      if (pixels.length > speck && distance(commonest(drawing, undefined, core)!, usual) < 110) return;
      for (const i of pixels) isLine[i] = 0;
    },
  );
}

/**
 * Decides which dabs count. The background around the figures is filled only by dabs far from any line: others have
 * slipped over an outline, or lie in a figure that isn't closed. Dabs of nearly the same colour, such as a dry brush
 * leaves, get the colour of the largest.
 */
function selectDabs(found: readonly Dab[], drawing: Picture, space: Plane, gap: number, scale: number) {
  const { width, height } = drawing;
  const corners = [0, width - 1, (height - 1) * width, height * width - 1];
  // Each open area, grown up to the lines.
  const places: Dab[] = [];
  const isOutside: boolean[] = [];
  eachPart(
    drawing,
    (i) => space[i]! > gap,
    (pixels) => {
      places.push({ color: white, pixels: pixels.slice() });
      isOutside.push(corners.some((corner) => pixels.includes(corner)));
    },
  );
  const placeOf = flow(drawing, space, places, gap);
  const around = new Uint8Array(space.length);
  for (let i = 0; i < around.length; i += 1) if (isOutside[placeOf[i]! - 1]) around[i] = 1;
  const owners = new Int32Array(space.length);
  found.forEach(({ pixels }, index) => {
    for (const i of pixels) owners[i] = index + 1;
  });
  const share = ({ pixels }: Dab) => pixels.reduce((sum, i) => sum + around[i]!, 0) / pixels.length;
  const isAround = found.map((dab) => share(dab) > 0.25);
  const reach = Math.round(14 * scale);
  const isApart = ({ pixels }: Dab) => !pixels.some((i) => space[i]! < 12 * scale);
  const crossesLine = ({ color, pixels }: Dab) => {
    for (const i of pixels) {
      if (space[i]! > 3) continue;
      for (const step of [-1, 1, -width, width]) {
        for (let n = 4; n <= reach; n += 2) {
          const other = owners[i + step * n];
          if (other && !isAround[other - 1] && distance(found[other - 1]!.color, color) < 40) return true;
        }
      }
    }
    return false;
  };
  const spilled = found.filter((dab, index) => isAround[index] && crossesLine(dab));
  // A dab on both sides of an opening fills from the inside.
  const meant = found.flatMap((dab, index) => {
    if (isAround[index]) return isApart(dab) ? [dab] : [];
    return [{ ...dab, pixels: dab.pixels.filter((i) => !around[i]) }];
  });
  const dabs: Dab[] = [];
  for (const dab of meant.toSorted((a, b) => b.pixels.length - a.pixels.length)) {
    const like = dabs.find(({ color }) => distance(color, dab.color) < 24);
    dabs.push({ pixels: dab.pixels, color: like?.color ?? dab.color });
  }
  const staysInside = dabs.map(({ pixels }) => !pixels.some((i) => around[i]));
  return { dabs, spilled, isClosedTo: (dab: number, i: number) => around[i] === 1 && staysInside[dab]! };
}

/** How much line ink is in each pixel: ink is thin, and darker than its surroundings. */
function lineInk(light: Plane, paper: Plane, drawing: Picture, scale: number): Plane {
  const reach = Math.max(3, Math.round(7 * scale));
  const background = extreme(extreme(light, drawing, reach, 'highest'), drawing, reach, 'lowest');
  return light.map((value, i) => {
    const below = Math.max(0.12, background[i]!);
    const ink = clamp(1 - value / below);
    return paper[i]! * below < 0.1 || ink < 0.06 ? 0 : ink;
  });
}

/** Adds lines as thick as a marker's. In a drawing with thinner lines, such strokes are dabs. */
function addThickLines(ink: Plane, light: Plane, paper: Plane, drawing: Picture, scale: number): void {
  const isBright = Uint8Array.from(light, (value, i) => (value > 0.45 * paper[i]! ? 1 : 0));
  const depth = distances(isBright, drawing);
  const thinInk = ink.reduce((sum, value) => sum + (value > 0.6 ? 1 : 0), 0);
  const { width } = drawing;
  const lines: Int32Array[] = [];
  eachPart(
    drawing,
    (i) => isBright[i] === 0,
    (pixels) => {
      let [left, right, top, bottom, thickness] = [Infinity, 0, Infinity, 0, 0];
      for (const i of pixels) {
        const [x, y] = [i % width, Math.floor(i / width)];
        [left, right] = [Math.min(left, x), Math.max(right, x)];
        [top, bottom] = [Math.min(top, y), Math.max(bottom, y)];
        thickness = Math.max(thickness, 2 * depth[i]!);
      }
      const isLong = pixels.length > 10 * thickness ** 2;
      // Scribbles fill most of their bounding box.
      const isOpen = (right - left) * (bottom - top) > 1.8 * pixels.length;
      if (isLong && isOpen && thickness > 8 * scale && pixels.length > thinInk) lines.push(pixels.slice());
    },
  );
  for (const pixels of lines) {
    const color = commonest(drawing, undefined, pixels)!;
    const dark = 1 - Math.max(...color) / 255;
    const isEdge = (i: number) => light[i]! < 0.96 * paper[i]!;
    for (const i of grow(drawing, pixels, 3, isEdge)) ink[i] = clamp((1 - light[i]! / paper[i]!) / dark);
  }
}

/** Finds spots that are neither line nor paper. Each gets its most frequent colour. */
function findDabs(drawing: Picture, paper: Rgb, space: Plane, scale: number): Dab[] {
  const { data, width } = drawing;
  const differs = (i: number, color: Rgb, tolerance: number) =>
    distance(colorAt(drawing, i), color) > tolerance;
  const isCalm = (i: number) => {
    const color = colorAt(drawing, i);
    return ![-2, 2, -2 * width, 2 * width].some(
      (step) => data[(i + step) * 4] !== undefined && differs(i + step, color, 44),
    );
  };
  const dabs: Dab[] = [];
  eachPart(
    drawing,
    // Pixels beside lines are mixed with ink, and those at a dab's edge with paper.
    (i) => space[i]! > 1.5 && differs(i, paper, 24) && isCalm(i),
    (pixels) => {
      if (pixels.length < 10 * scale * scale) return;
      const kept = pixels.slice();
      dabs.push({ color: commonest(drawing, undefined, kept)!, pixels: kept });
    },
    (from, to) => !differs(to, colorAt(drawing, from), 30),
  );
  return dabs;
}

const lowest = (data: Uint8ClampedArray, i: number) =>
  Math.min(data[i * 4]!, data[i * 4 + 1]!, data[i * 4 + 2]!);

/**
 * Spreads the dabs. Returns for each pixel the number of the dab that reaches it, counted from 1, or 0. Wide passages
 * are filled first, so two colours that meet without a line are divided at the narrowest point. Behind a narrow
 * passage only corners are filled, since one that opens up again was a gap in a line.
 */
function flow(
  drawing: Picture,
  space: Plane,
  dabs: readonly Dab[],
  gap: number,
  isClosedTo: (dab: number, i: number) => boolean = () => false,
): Int32Array {
  const { width, height } = drawing;
  const owners = new Int32Array(space.length);
  const steps = 4;
  const widest = 64;
  const levelOf = (value: number) => Math.min(widest * steps - 1, Math.floor(value * steps));
  const waiting: number[][] = Array.from({ length: widest * steps }, () => []);
  /** The narrowest point on the way to each pixel. */
  const narrow = new Float32Array(space.length);
  dabs.forEach(({ pixels }, index) => {
    let room = 0;
    for (const i of pixels) room = Math.max(room, space[i]!);
    for (const i of pixels) {
      owners[i] = index + 1;
      narrow[i] = room;
    }
  });
  for (const { pixels } of dabs) {
    for (const i of pixels) {
      // Pixels inside the dab have nowhere to spread.
      const isInner = owners[i - 1] && owners[i + 1] && owners[i - width] && owners[i + width];
      if (!isInner) waiting[levelOf(space[i]!)]!.push(i);
    }
  }
  for (let level = waiting.length - 1; level > 0; level -= 1) {
    const places = waiting[level]!;
    while (places.length > 0) {
      const batch = places.splice(0);
      let higher = 0;
      for (const i of batch) {
        const x = i % width;
        for (let side = 0; side < 4; side += 1) {
          const j = side === 0 ? i - 1 : side === 1 ? i + 1 : side === 2 ? i - width : i + width;
          if ((side === 0 && x === 0) || (side === 1 && x === width - 1) || j < 0 || j >= width * height)
            continue;
          const room = space[j]!;
          if (owners[j] || room === 0) continue;
          if (narrow[i]! < gap && room > narrow[i]! * 1.3 + 1) continue;
          if (isClosedTo(owners[i]! - 1, j)) continue;
          owners[j] = owners[i]!;
          narrow[j] = Math.min(narrow[i]!, room);
          const to = levelOf(room);
          waiting[to]!.push(j);
          if (to > level) higher = Math.max(higher, to);
        }
      }
      if (higher > level) {
        // The area behind is wider again: fill that before the rest of this level.
        level = higher + 1;
        break;
      }
    }
  }
  return owners;
}

/** Fills small leftovers with the colour that touches them most. */
function fillCorners(drawing: Picture, owners: Int32Array, isLine: Uint8Array, largest: number): void {
  const { width } = drawing;
  eachPart(
    drawing,
    (i) => owners[i] === 0 && !isLine[i],
    (pixels) => {
      if (pixels.length > largest) return;
      const touching = new Map<number, number>();
      for (const i of pixels) {
        for (const j of [i - 1, i + 1, i - width, i + width]) {
          const owner = owners[j];
          if (owner) touching.set(owner, (touching.get(owner) ?? 0) + 1);
        }
      }
      const [most] = [...touching].toSorted((a, b) => b[1] - a[1]);
      if (most) for (const i of pixels) owners[i] = most[0];
    },
  );
}

/** Extends the colours under the lines, so that no white shows beside them. */
function reachUnderLines(drawing: Picture, owners: Int32Array, isLine: Uint8Array, reach: number): void {
  const { width } = drawing;
  const edge: number[] = [];
  for (let i = 0; i < owners.length; i += 1) {
    if (owners[i] && (isLine[i - 1] || isLine[i + 1] || isLine[i - width] || isLine[i + width])) edge.push(i);
  }
  grow(drawing, edge, reach, (i, from) => {
    if (!isLine[i] || owners[i]) return false;
    owners[i] = owners[from]!;
    return true;
  });
}

/** Grows a set of pixels by up to `reach` steps, as far as `mayJoin` allows. */
function grow(
  { width }: Picture,
  pixels: Iterable<number>,
  reach: number,
  mayJoin: (i: number, from: number) => boolean,
): Set<number> {
  let edge = [...pixels];
  const all = new Set(edge);
  for (let step = 0; step < reach; step += 1) {
    const next: number[] = [];
    for (const i of edge) {
      for (const j of [i - 1, i + 1, i - width, i + width]) {
        if (all.has(j) || !mayJoin(j, i)) continue;
        all.add(j);
        next.push(j);
      }
    }
    edge = next;
  }
  return all;
}
