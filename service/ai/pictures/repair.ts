import { clearPicture, distances, type Picture, type Plane, type Size } from './planes.ts';

/**
 * Fills a part of the picture with texture from the rest (PatchMatch, from coarse to fine). `mask` says how much of
 * each pixel to fill, from 0 to 255. Returns only the filled part; the strength is its opacity.
 */
export function repair(picture: Picture, mask: Uint8Array, strength: number): Picture {
  const levels: { readonly picture: Picture; readonly hole: Uint8Array }[] = [
    {
      picture: { ...picture, data: picture.data.slice() },
      hole: Uint8Array.from(mask, (value) => (value > 0 ? 1 : 0)),
    },
  ];
  while (Math.min(levels[0]!.picture.width, levels[0]!.picture.height) > 48 && levels.length < 7) {
    levels.unshift(halve(levels[0]!.picture, levels[0]!.hole));
  }
  let sources: Int32Array | undefined;
  let last: Size | undefined;
  for (const [index, { picture: level, hole }] of levels.entries()) {
    const places = placesIn(hole);
    if (places.length === 0) continue;
    const isFirst = !sources;
    if (isFirst) fillFromEdge(level, hole);
    sources = startFrom(sources, last, level, hole, places);
    last = level;
    // The finest level takes most of the time, and only needs to refine what the one before has found.
    const isFinest = index === levels.length - 1 && levels.length > 3;
    // What the first level copies stays. With a short search, that may be an eye on a plain surface. Only in extremely
    // narrow pictures is this level large.
    const rounds = isFirst ? Math.min(30, 2 + Math.floor(60_000 / places.length)) : isFinest ? 1 : 2;
    for (let round = 0; round < (isFinest ? 1 : 4); round += 1) {
      if (round > 0 || !isFirst) vote(level, hole, sources, places, isFinest);
      search(level, hole, sources, places, rounds);
    }
    vote(level, hole, sources, places, isFinest);
  }
  const filled = levels.at(-1)!.picture;
  const result = clearPicture(picture);
  for (let i = 0; i < mask.length; i += 1) {
    if (!mask[i]) continue;
    for (let part = 0; part < 3; part += 1) result.data[i * 4 + part] = filled.data[i * 4 + part]!;
    result.data[i * 4 + 3] = mask[i]! * strength;
  }
  return result;
}

/** The radius of a patch. */
const reach = 3;

function placesIn(hole: Uint8Array): Int32Array {
  const places: number[] = [];
  for (let i = 0; i < hole.length; i += 1) if (hole[i]) places.push(i);
  return Int32Array.from(places);
}

/** Halves the size. A pixel belongs to the hole if most of its four pixels did. */
function halve({ width, height, data }: Picture, hole: Uint8Array) {
  const small = clearPicture({ width: width >> 1, height: height >> 1 });
  const smallHole = new Uint8Array(small.width * small.height);
  for (let y = 0; y < small.height; y += 1) {
    for (let x = 0; x < small.width; x += 1) {
      const to = y * small.width + x;
      const from = 2 * y * width + 2 * x;
      let count = 0;
      const sums = [0, 0, 0];
      for (const i of [from, from + 1, from + width, from + width + 1]) {
        if (hole[i]) continue;
        count += 1;
        for (let part = 0; part < 3; part += 1) sums[part]! += data[i * 4 + part]!;
      }
      if (count < 2) smallHole[to] = 1;
      for (let part = 0; part < 3; part += 1) small.data[to * 4 + part] = sums[part]! / Math.max(1, count);
      small.data[to * 4 + 3] = 255;
    }
  }
  return { picture: small, hole: smallHole };
}

/** A first guess: the hole's edge colours, spread inwards. */
function fillFromEdge({ width, height, data }: Picture, hole: Uint8Array): void {
  const known = Uint8Array.from(hole, (value) => 1 - value);
  const far: Plane = distances(known, { width, height });
  const places = [...placesIn(hole)].toSorted((a, b) => far[a]! - far[b]!);
  for (const i of places) {
    const sums = [0, 0, 0];
    let count = 0;
    for (const j of [
      i - 1,
      i + 1,
      i - width,
      i + width,
      i - width - 1,
      i - width + 1,
      i + width - 1,
      i + width + 1,
    ]) {
      if (!known[j]) continue;
      count += 1;
      for (let part = 0; part < 3; part += 1) sums[part]! += data[j * 4 + part]!;
    }
    for (let part = 0; part < 3; part += 1) data[i * 4 + part] = sums[part]! / Math.max(1, count);
    known[i] = 1;
  }
}

/** The first guess of the source of each pixel in the hole: that of the coarser level, or a random one. */
function startFrom(
  coarse: Int32Array | undefined,
  last: Size | undefined,
  { width, height }: Picture,
  hole: Uint8Array,
  places: Int32Array,
): Int32Array {
  const sources = new Int32Array(width * height).fill(-1);
  for (const i of places) {
    const [x, y] = [i % width, Math.floor(i / width)];
    if (coarse && last) {
      const source =
        coarse[Math.min(y >> 1, last.height - 1) * last.width + Math.min(x >> 1, last.width - 1)]!;
      if (source >= 0) {
        const j =
          (2 * Math.floor(source / last.width) + (y & 1)) * width + 2 * (source % last.width) + (x & 1);
        if (isWhole(j, width, height, hole)) sources[i] = j;
      }
    }
    for (let tries = 0; sources[i]! < 0 && tries < 200; tries += 1) {
      const j = Math.floor(random() * width * height);
      if (isWhole(j, width, height, hole)) sources[i] = j;
    }
  }
  return sources;
}

/** Whether a patch fits there and, at nine sample points, doesn't touch the hole. */
function isWhole(i: number, width: number, height: number, hole: Uint8Array): boolean {
  const x = i % width;
  const y = (i - x) / width;
  if (x < reach || y < reach || x >= width - reach || y >= height - reach) return false;
  for (let dy = -reach; dy <= reach; dy += reach) {
    for (let dx = -reach; dx <= reach; dx += reach) if (hole[i + dy * width + dx]) return false;
  }
  return true;
}

let seed = 1;
/** Simple and fast; the search doesn't need better random numbers. */
function random(): number {
  seed = (seed * 48271) % 2147483647;
  return seed / 2147483647;
}

/** Improves the sources: each pixel tries those of its neighbours, then random ones at shrinking distances. */
function search(
  { width, height, data }: Picture,
  hole: Uint8Array,
  sources: Int32Array,
  places: Int32Array,
  rounds: number,
) {
  const costOf = (i: number, source: number, limit: number) => {
    const x = i % width;
    const y = (i - x) / width;
    let sum = 0;
    for (let dy = -reach; dy <= reach; dy += 1) {
      if (y + dy < 0 || y + dy >= height) continue;
      for (let dx = -reach; dx <= reach; dx += 1) {
        if (x + dx < 0 || x + dx >= width) continue;
        const step = dy * width + dx;
        const a = (i + step) * 4;
        const b = (source + step) * 4;
        const [red, green, blue] = [
          data[a]! - data[b]!,
          data[a + 1]! - data[b + 1]!,
          data[a + 2]! - data[b + 2]!,
        ];
        // Known pixels count more than guesses.
        sum += (red * red + green * green + blue * blue) * (hole[i + step] ? 1 : 3);
      }
      if (sum >= limit) return sum;
    }
    return sum;
  };
  const costs = new Float64Array(places.length);
  for (let n = 0; n < places.length; n += 1) costs[n] = costOf(places[n]!, sources[places[n]!]!, Infinity);
  for (let round = 0; round < rounds; round += 1) {
    const step = round % 2 === 0 ? 1 : -1;
    for (let n = step > 0 ? 0 : places.length - 1; n >= 0 && n < places.length; n += step) {
      const i = places[n]!;
      const attempt = (source: number) => {
        if (source < 0 || source === sources[i] || !isWhole(source, width, height, hole)) return;
        const cost = costOf(i, source, costs[n]!);
        if (cost >= costs[n]!) return;
        costs[n] = cost;
        sources[i] = source;
      };
      for (const side of [step, step * width]) {
        const source = sources[i - side]!;
        if (source >= 0) attempt(source + side);
      }
      const best = sources[i]!;
      for (let radius = Math.max(width, height) / 2; radius > 1; radius /= 2.5) {
        const x = Math.round((best % width) + (random() * 2 - 1) * radius);
        const y = Math.round(Math.floor(best / width) + (random() * 2 - 1) * radius);
        if (x >= 0 && y >= 0 && x < width && y < height) attempt(y * width + x);
      }
    }
  }
}

/** Sets each pixel of the hole to what the patches around it suggest. The last time, only direct neighbours count. */
function vote(
  { width, height, data }: Picture,
  hole: Uint8Array,
  sources: Int32Array,
  places: Int32Array,
  isLast: boolean,
) {
  const spread = isLast ? 1 : reach;
  const voted = new Float32Array(places.length * 3);
  for (let n = 0; n < places.length; n += 1) {
    const i = places[n]!;
    const x = i % width;
    const y = (i - x) / width;
    let count = 0;
    for (let dy = -spread; dy <= spread; dy += 1) {
      for (let dx = -spread; dx <= spread; dx += 1) {
        if (x + dx < 0 || y + dy < 0 || x + dx >= width || y + dy >= height) continue;
        const neighbour = i + dy * width + dx;
        if (!hole[neighbour] || sources[neighbour]! < 0) continue;
        const weight = dx === 0 && dy === 0 ? 4 : 1;
        const from = (sources[neighbour]! - dy * width - dx) * 4;
        count += weight;
        for (let part = 0; part < 3; part += 1) voted[n * 3 + part]! += weight * data[from + part]!;
      }
    }
    for (let part = 0; part < 3; part += 1) voted[n * 3 + part]! /= Math.max(1, count);
  }
  for (let n = 0; n < places.length; n += 1) {
    for (let part = 0; part < 3; part += 1) data[places[n]! * 4 + part] = voted[n * 3 + part]!;
  }
}
