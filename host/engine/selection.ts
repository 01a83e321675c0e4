import { intersect, type Rect } from '../../src/core/pixels/geometry.ts';

/** How far each pixel of the document is chosen, from 0 to 255. */
export interface Selection {
  readonly width: number;
  readonly height: number;
  readonly values: Uint8Array<ArrayBuffer>;
}

export type Combination = 'replace' | 'add' | 'subtract';

export function emptySelection(width: number, height: number): Selection {
  return { width, height, values: new Uint8Array(width * height) };
}

export function rectangleSelection(width: number, height: number, rect: Rect): Selection {
  const selection = emptySelection(width, height);
  const area = intersect(rect, { left: 0, top: 0, width, height });
  for (let y = area?.top ?? 0; area && y < area.top + area.height; y += 1) {
    selection.values.fill(255, y * width + area.left, y * width + area.left + area.width);
  }
  return selection;
}

/** The ellipse that fills the rectangle, with a smooth edge. */
export function ellipseSelection(width: number, height: number, rect: Rect): Selection {
  const selection = emptySelection(width, height);
  const area = intersect(rect, { left: 0, top: 0, width, height });
  const [radiusX, radiusY] = [rect.width / 2, rect.height / 2];
  const [centerX, centerY] = [rect.left + radiusX, rect.top + radiusY];
  for (let y = area?.top ?? 0; area && y < area.top + area.height; y += 1) {
    const dy = (y + 0.5 - centerY) / radiusY;
    for (let x = area.left; x < area.left + area.width; x += 1) {
      const dx = (x + 0.5 - centerX) / radiusX;
      const distance = Math.sqrt(dx * dx + dy * dy);
      // How far the pixel lies inside the edge, measured across it.
      const inside = ((1 - distance) * distance) / Math.sqrt((dx / radiusX) ** 2 + (dy / radiusY) ** 2);
      selection.values[y * width + x] = distance === 0 ? 255 : 255 * Math.min(1, Math.max(0, inside + 0.5));
    }
  }
  return selection;
}

export function combineSelections(
  old: Selection | undefined,
  shape: Selection,
  combination: Combination,
): Selection {
  if (combination === 'replace') return shape;
  const values = old ? old.values.slice() : new Uint8Array(shape.values.length);
  for (let i = 0; i < values.length; i += 1) {
    const added = shape.values[i]!;
    if (combination === 'add') values[i] = Math.max(values[i]!, added);
    else values[i] = Math.min(values[i]!, 255 - added);
  }
  return { ...shape, values };
}

/** The smallest rectangle that holds all that is chosen. */
export function selectionBounds({ width, values }: Selection): Rect | undefined {
  const start = values.findIndex((value) => value > 0);
  if (start < 0) return undefined;
  const top = Math.floor(start / width);
  const bottom = Math.floor(values.findLastIndex((value) => value > 0) / width);
  let [left, right] = [width, 0];
  for (let y = top; y <= bottom; y += 1) {
    const row = values.subarray(y * width, (y + 1) * width);
    for (let x = 0; x < left; x += 1) if (row[x]! > 0) left = x;
    for (let x = width - 1; x > right; x -= 1) if (row[x]! > 0) right = x;
  }
  return { left, top, width: Math.max(left, right) - left + 1, height: bottom - top + 1 };
}

/**
 * Moves the edge outwards, or inwards for a negative number, with square or round corners. The document's own edge
 * eats nothing away.
 */
export function growSelection(selection: Selection, pixels: number, isRound: boolean): Selection {
  if (pixels === 0) return selection;
  const isChosen = pixels > 0;
  const reach = Math.abs(pixels);
  const { width, height } = selection;
  // What spreads: the chosen pixels, or for shrinking the others.
  const distances = new Uint8Array(width * height);
  for (let i = 0; i < distances.length; i += 1) {
    const spreads = selection.values[i]! >= 128 === isChosen;
    const above = i < width ? reach + 1 : distances[i - width]!;
    distances[i] = spreads ? 0 : Math.min(reach + 1, above + 1);
  }
  for (let i = distances.length - width - 1; i >= 0; i -= 1) {
    distances[i] = Math.min(distances[i]!, distances[i + width]! + 1);
  }
  const spans = Int32Array.from({ length: reach + 2 }, (_, distance) => {
    if (distance > reach) return -1;
    return isRound ? Math.floor(Math.sqrt(reach * reach - distance * distance)) : reach;
  });
  const values = new Uint8Array(width * height).fill(isChosen ? 0 : 255);
  const reached = isChosen ? 255 : 0;
  for (let y = 0; y < height; y += 1) {
    const row = y * width;
    for (let x = 0, until = -1; x < width; x += 1) {
      until = Math.max(until, x + spans[distances[row + x]!]!);
      if (x <= until) values[row + x] = reached;
    }
    for (let x = width - 1, until = width; x >= 0; x -= 1) {
      until = Math.min(until, x - spans[distances[row + x]!]!);
      if (x >= until) values[row + x] = reached;
    }
  }
  return { width, height, values };
}

/** For each chosen pixel its distance from the nearest other one, in steps to any of eight sides; at most 255. */
export function depthsOf({ width, height, values }: Selection): Uint8Array {
  const depths = new Uint8Array(values.length);
  const pass = (y: number, step: 1 | -1) => {
    const near = y - step;
    const hasNear = near >= 0 && near < height;
    for (let x = step > 0 ? 0 : width - 1; x >= 0 && x < width; x += step) {
      const i = y * width + x;
      if (values[i] === 0) continue;
      let least = step > 0 ? 254 : depths[i]! - 1;
      if (x - step >= 0 && x - step < width) least = Math.min(least, depths[i - step]!);
      if (hasNear) {
        const above = near * width + x;
        least = Math.min(least, depths[above]!);
        if (x > 0) least = Math.min(least, depths[above - 1]!);
        if (x < width - 1) least = Math.min(least, depths[above + 1]!);
      }
      depths[i] = least + 1;
    }
  };
  for (let y = 0; y < height; y += 1) pass(y, 1);
  for (let y = height - 1; y >= 0; y -= 1) pass(y, -1);
  return depths;
}

/** Softens the edge. Three even blurs are as good as a bell curve. */
export function featherSelection(selection: Selection, pixels: number): Selection {
  if (pixels === 0) return selection;
  const { width, height } = selection;
  const radius = Math.max(1, Math.round(pixels / 2));
  let values = selection.values;
  for (let pass = 0; pass < 3; pass += 1)
    values = blurColumns(blurRows(values, width, radius), width, radius);
  return { width, height, values };
}

function blurRows(values: Uint8Array, width: number, radius: number): Uint8Array<ArrayBuffer> {
  const blurred = new Uint8Array(values.length);
  const count = radius * 2 + 1;
  for (let row = 0; row < values.length; row += width) {
    const last = row + width - 1;
    let sum = values[row]! * (radius + 1);
    for (let i = 1; i <= radius; i += 1) sum += values[Math.min(row + i, last)]!;
    for (let i = row; i <= last; i += 1) {
      blurred[i] = sum / count + 0.5;
      sum += values[Math.min(i + radius + 1, last)]! - values[Math.max(i - radius, row)]!;
    }
  }
  return blurred;
}

function blurColumns(values: Uint8Array, width: number, radius: number): Uint8Array<ArrayBuffer> {
  const blurred = new Uint8Array(values.length);
  const count = radius * 2 + 1;
  const lastRow = values.length - width;
  const sums = new Uint32Array(width);
  for (let y = -radius; y <= radius; y += 1) {
    const row = Math.min(lastRow, Math.max(0, y * width));
    for (let x = 0; x < width; x += 1) sums[x]! += values[row + x]!;
  }
  for (let row = 0; row <= lastRow; row += width) {
    const next = Math.min(lastRow, row + (radius + 1) * width);
    const gone = Math.max(0, row - radius * width);
    for (let x = 0; x < width; x += 1) {
      blurred[row + x] = sums[x]! / count + 0.5;
      sums[x]! += values[next + x]! - values[gone + x]!;
    }
  }
  return blurred;
}

/**
 * The lines around all that is chosen, along the pixels' edges: closed ones, each as x and y of its corners in turn,
 * with the chosen pixels on its right.
 */
export function outlineSelection({ width, height, values }: Selection): number[][] {
  /** Straight pieces by where they begin. Two can begin at one corner, where pixels touch with their tips. */
  const pieces = new Map<number, number[]>();
  const place = (x: number, y: number) => y * (width + 1) + x;
  const add = (from: number, to: number) => {
    const others = pieces.get(from);
    if (others) others.push(to);
    else pieces.set(from, [to]);
  };
  /** Where the upright piece at each x began, and which way it runs. */
  const uprightStarts = new Int32Array(width + 1);
  const uprights = new Int8Array(width + 1);
  for (let y = 0; y <= height; y += 1) {
    let flatStart = 0;
    let flat = 0;
    let left = 0;
    for (let x = 0; x <= width; x += 1) {
      const isInRow = x < width;
      const here = isInRow && y < height && values[y * width + x]! >= 128 ? 1 : 0;
      const above = isInRow && y > 0 && values[(y - 1) * width + x]! >= 128 ? 1 : 0;
      if (here - above !== flat) {
        if (flat > 0) add(place(flatStart, y), place(x, y));
        else if (flat < 0) add(place(x, y), place(flatStart, y));
        flat = here - above;
        flatStart = x;
      }
      const upright = uprights[x]!;
      if (here - left !== upright) {
        const start = uprightStarts[x]!;
        if (upright > 0) add(place(x, y), place(x, start));
        else if (upright < 0) add(place(x, start), place(x, y));
        uprights[x] = here - left;
        uprightStarts[x] = y;
      }
      left = here;
    }
  }
  const loops: number[][] = [];
  for (const [first, ends] of pieces) {
    while (ends.length > 0) {
      const loop: number[] = [];
      let at = first;
      do {
        loop.push(at % (width + 1), Math.floor(at / (width + 1)));
        at = pieces.get(at)!.pop()!;
      } while (at !== first);
      loops.push(loop);
    }
  }
  return loops;
}
