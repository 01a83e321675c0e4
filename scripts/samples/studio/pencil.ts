/*
 * Turns a rendered view into a pencil drawing on a new layer of the painting. It first follows
 * creases and silhouettes, found from the view's normals and object mask, and strokes each line
 * twice. Then it lays up to four passes of hatching whose pressure comes from the view's light.
 * Outlines and hatching draw from one random source, so a change to the outline step also shifts
 * the hatching that the same seed gives.
 */
import { Chance, noise } from './chance.ts';
import { clamp, smoothstep, type Paint } from './color.ts';
import type { Painting } from './painting.ts';
import type { Point } from './shapes.ts';
import type { View } from './solid.ts';
import { hatch } from './touches.ts';

interface PencilOptions {
  readonly color?: Paint;
  /** From 0, only outlines, to 1, a finished drawing. */
  readonly shading?: number;
  readonly seed?: number;
}

/** Draws a scene in pencil: outlines first, then layers of hatching. */
export function drawFromNature(
  painting: Painting,
  seen: View,
  { color = '#34333b', shading = 1, seed = 1 }: PencilOptions = {},
): void {
  const { width, height } = painting;
  const chance = new Chance(seed);
  // Compares the normal here with those 3 pixels to the right and below. Each pair adds 0 on a
  // flat face and 1 at a right angle, and a change between object and background adds 1 more.
  const edge = (x: number, y: number) => {
    const [a, b, c] = [seen.normal(x, y), seen.normal(x + 3, y), seen.normal(x, y + 3)];
    const bend = (n: typeof a) => 1 - (a[0] * n[0] + a[1] * n[1] + a[2] * n[2]);
    return bend(b) + bend(c) + (seen.isObject(x, y) === seen.isObject(x + 3, y + 3) ? 0 : 1);
  };
  const drawn = new Set<number>();
  // Packs row and column of a 7-pixel cell into one number. Keys stay distinct while the column is
  // below 4096, so for x under 28672.
  const cell = (x: number, y: number) => Math.floor(y / 7) * 4096 + Math.floor(x / 7);
  painting.layer();
  for (let y = 4; y < height - 4; y += 4) {
    for (let x = 4; x < width - 4; x += 4) {
      if (edge(x, y) < 0.4 || drawn.has(cell(x, y))) continue;
      const points: Point[] = [[x, y]];
      let [atX, atY, last] = [x, y, Number.NaN];
      // Walks at most 44 steps of 6 pixels, each time towards the strongest edge. After the first
      // step it turns at most 60 degrees, and going straight on earns 0.3, so a straight step
      // needs an edge above 0.25 to pass the limit of 0.55.
      for (let step = 0; step < 44; step += 1) {
        let [best, most] = [0, 0.25];
        for (let turn = 0; turn < 24; turn += 1) {
          const angle = (turn / 24) * 2 * Math.PI;
          if (!Number.isNaN(last) && Math.cos(angle - last) < 0.5) continue;
          const strength =
            edge(atX + Math.cos(angle) * 6, atY + Math.sin(angle) * 6) +
            (Number.isNaN(last) ? 0 : 0.3 * Math.cos(angle - last));
          if (strength > most) [best, most] = [angle, strength];
        }
        if (most <= 0.55) break;
        last = best;
        [atX, atY] = [atX + Math.cos(best) * 6, atY + Math.sin(best) * 6];
        // Marks keep later scan positions from drawing the same edge again. They stay even if the
        // line turns out too short to draw.
        drawn.add(cell(atX, atY));
        points.push([atX, atY]);
      }
      if (points.length < 5) continue;
      for (let line = 0; line < 2; line += 1) {
        const [offX, offY] = [chance.near(3), chance.near(3)];
        painting.stroke(
          points.map(([u, v]): Point => [u + offX + 2 * noise(u / 40, v / 40, line), v + offY]),
          {
            brush: line ? '铅笔 HB铅笔' : '铅笔 2B铅笔',
            color,
            size: line ? 4 : 6,
            pressure: (part) => 0.45 + 0.5 * Math.sin(part * Math.PI),
          },
        );
      }
    }
  }
  if (!shading) return;
  const dark = (x: number, y: number) => 1 - seen.light(x, y) ** 0.8;
  const area = [40, 40, width - 40, height - 40] as const;
  // Lets the background hatching run out unevenly within about 90 pixels of the border of the
  // area.
  const fade = (x: number, y: number) =>
    smoothstep(
      0,
      90,
      Math.min(x - 40, y - 40, width - 40 - x, height - 40 - y) + 50 * noise(x / 60, y / 60, 9),
    );
  // Darker places get more passes. A darkness of 0.5 gives (0.5 - 0.18) * 1.7 = 0.54 in the first
  // pass, 0.2 in the second and nothing in the last two.
  const passes = [
    { angle: -0.85, gap: 8, from: 0.18, brush: '铅笔 2B铅笔', size: 9 },
    { angle: -0.35, gap: 8, from: 0.38, brush: '铅笔 2B铅笔', size: 9 },
    { angle: -1.3, gap: 8, from: 0.55, brush: '铅笔 6B铅笔', size: 11 },
    { angle: 0.5, gap: 9, from: 0.68, brush: '铅笔 6B铅笔', size: 12 },
  ];
  for (const { angle, gap, from, brush, size } of passes) {
    hatch(
      painting,
      area,
      (x, y) => clamp((dark(x, y) - from) * 1.7) * shading * (seen.isObject(x, y) ? 1 : 0.75 * fade(x, y)),
      { angle, gap, chance, brush, size, color },
    );
  }
}
