/*
 * Renders a scene described by a distance function and offers the building blocks for such
 * functions. All rays are traced up front at half the picture's size, into arrays for colour,
 * light, normals and the object mask. The returned view only looks values up in these arrays, so
 * asking it repeatedly is cheap. For each ray the surface point is found first, because the
 * normal, the shadow and the shading all start from it.
 */
import { clamp, lerp, mix, smoothstep, tone, type Color, type Paint } from './color.ts';

export type Vector = readonly [x: number, y: number, z: number];

const add = (a: Vector, b: Vector, scale = 1): Vector => [
  a[0] + b[0] * scale,
  a[1] + b[1] * scale,
  a[2] + b[2] * scale,
];
const dot = (a: Vector, b: Vector) => a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
const cross = (a: Vector, b: Vector): Vector => [
  a[1] * b[2] - a[2] * b[1],
  a[2] * b[0] - a[0] * b[2],
  a[0] * b[1] - a[1] * b[0],
];
const unit = (a: Vector): Vector => {
  // A zero vector stays zero instead of becoming NaN.
  const length = Math.hypot(...a) || 1;
  return [a[0] / length, a[1] / length, a[2] / length];
};

/** A still life on a table at y = 0; `y` points up. */
export interface Scene {
  /** The signed distance to the objects, without table and wall. */
  readonly distance: (x: number, y: number, z: number) => number;
  readonly color: (place: Vector, thing: 'object' | 'table' | 'wall') => Paint;
  readonly eye: Vector;
  readonly target: Vector;
  /**
   * At zoom 1 the height of the picture spans one unit at distance 1 from the eye, at zoom 2 half
   * a unit.
   */
  readonly zoom: number;
  /**
   * Points from the scene towards the light. Its length doesn't matter.
   */
  readonly light: Vector;
  /**
   * The z of the back wall, -4 by default. The eye has to be in front of it, at a greater z, and
   * above the table.
   */
  readonly wall?: number;
  readonly shine?: (place: Vector) => number;
}

/**
 * Positions are in pixels of the full-size picture, although the values are stored at half size.
 */
export interface View {
  readonly look: (x: number, y: number) => Color;
  /** From 0 to 1. */
  readonly light: (x: number, y: number) => number;
  readonly normal: (x: number, y: number) => Vector;
  readonly isObject: (x: number, y: number) => boolean;
}

/** Renders the scene by ray marching. */
export function observe(scene: Scene, width: number, height: number): View {
  const [columns, rows] = [Math.ceil(width / 2), Math.ceil(height / 2)];
  const colors = new Float32Array(columns * rows * 3);
  const lights = new Float32Array(columns * rows);
  const normals = new Float32Array(columns * rows * 3);
  const objects = new Uint8Array(columns * rows);
  const { eye, target, zoom, wall = -4 } = scene;
  const sun = unit(scene.light);
  const ahead = unit(add(target, eye, -1));
  // The eye must not look straight up or down: the cross product would be zero, and all columns
  // would share one ray.
  const right = unit(cross(ahead, [0, 1, 0]));
  const up = cross(right, ahead);
  // Table and wall are planes, so their distances are simply y and z minus the wall's position.
  const field = (x: number, y: number, z: number) => Math.min(scene.distance(x, y, z), y, z - wall);

  for (let row = 0, i = 0; row < rows; row += 1) {
    for (let column = 0; column < columns; column += 1, i += 1) {
      const u = (column + 0.5 - columns / 2) / rows / zoom;
      const v = (rows / 2 - row - 0.5) / rows / zoom;
      const ray = unit(add(add(ahead, right, u), up, v));
      let way = 0;
      let place = eye;
      // Moves by 0.85 of the distance, which leaves room for fields that overstate it a little.
      // The tolerance grows with the way travelled. A ray that hits nothing keeps its last place
      // and is still shaded as table or wall.
      for (let step = 0; step < 160; step += 1) {
        const near = field(...place);
        if (near < 0.0015 * way || way > 40) break;
        way += near * 0.85;
        place = add(eye, ray, way);
      }
      const thing =
        scene.distance(...place) < 0.02 ? 'object' : place[1] < place[2] - wall ? 'table' : 'wall';
      const [x, y, z] = place;
      const e = 0.002;
      // The differences along the three axes point to where the distance grows fastest, which is
      // straight out of the surface.
      const face = unit([
        field(x + e, y, z) - field(x - e, y, z),
        field(x, y + e, z) - field(x, y - e, z),
        field(x, y, z + e) - field(x, y, z - e),
      ]);
      let open = 1;
      // Walks towards the light and keeps the narrowest gap in relation to the way gone, for soft
      // shadow edges: a gap of 0.1 after 2.2 units gives 11 * 0.1 / 2.2 = 0.5. The start is lifted
      // off the surface so that it doesn't shade itself, and the minimum step guarantees progress.
      for (let go = 0.05; go < 7;) {
        const near = field(...add(add(place, face, 0.012), sun, go));
        open = Math.min(open, (11 * near) / go);
        if (open < 0.01) break;
        go += clamp(near, 0.03, 0.4);
      }
      let corner = 1;
      // Probes outwards along the normal. In the open the field equals the reach and nothing is
      // lost; if all three probes touched a surface, 1 - 3 * 0.26 = 0.22 would remain.
      for (const reach of [0.08, 0.2, 0.45])
        corner -= ((reach - field(...add(place, face, reach))) / reach) * 0.26;
      corner = clamp(corner);
      const direct = Math.max(0, dot(face, sun)) * smoothstep(0, 1, open);
      const bounced = 0.1 * (0.5 - 0.5 * face[1]) + 0.16 * (0.5 + 0.5 * face[1]);
      const amount = clamp((direct * 0.86 + bounced) * lerp(0.45, 1, corner) + 0.03);
      const half = unit(add(sun, ray, -1));
      const spark =
        thing === 'object'
          ? (scene.shine?.(place) ?? 0.4) * Math.max(0, dot(face, half)) ** 50 * smoothstep(0, 1, open)
          : 0;
      const own = scene.color(place, thing);
      // The object's own colour appears at an amount of 0.5. Below that it blends into a darker
      // tone, above it into a lighter one.
      const shaded =
        amount < 0.5
          ? mix(tone(own, -0.42, 0.85, 14), own, amount * 2)
          : mix(own, tone(own, 0.16, 0.92, 4), amount * 2 - 1);
      for (const [part, value] of mix(shaded, '#fffaf0', spark).entries()) colors[i * 3 + part] = value;
      for (const [part, value] of face.entries()) normals[i * 3 + part] = value;
      lights[i] = clamp(amount + spark);
      objects[i] = thing === 'object' ? 1 : 0;
    }
  }
  const at = (x: number, y: number) =>
    clamp(Math.floor(y / 2), 0, rows - 1) * columns + clamp(Math.floor(x / 2), 0, columns - 1);
  const three = (values: Float32Array, i: number): Vector => [
    values[i * 3]!,
    values[i * 3 + 1]!,
    values[i * 3 + 2]!,
  ];
  return {
    look: (x, y) => three(colors, at(x, y)),
    light: (x, y) => lights[at(x, y)]!,
    normal: (x, y) => three(normals, at(x, y)),
    isObject: (x, y) => objects[at(x, y)] === 1,
  };
}

/** The union of two objects with a smooth seam. */
export function smoothMin(a: number, b: number, soft: number): number {
  // Where the distances differ by `soft` or more, this is the plain minimum. Two equal distances
  // of 1 with `soft` 0.4 give 1 - 0.4 * 0.25 = 0.9, which fills the seam. `soft` has to be above
  // zero.
  const part = clamp(0.5 + (0.5 * (b - a)) / soft);
  return lerp(b, a, part) - soft * part * (1 - part);
}

export const ball = (x: number, y: number, z: number, radius: number) => Math.hypot(x, y, z) - radius;

export function block(
  x: number,
  y: number,
  z: number,
  halfX: number,
  halfY: number,
  halfZ: number,
  round = 0.02,
): number {
  // The rounding is taken off the half sizes first and added back at the end, so the outer size
  // stays the same. With `halfX` 1, the point at x = 1.5 is 0.52 - 0.02 = 0.5 away.
  const [u, v, w] = [Math.abs(x) - halfX + round, Math.abs(y) - halfY + round, Math.abs(z) - halfZ + round];
  return Math.hypot(Math.max(u, 0), Math.max(v, 0), Math.max(w, 0)) + Math.min(Math.max(u, v, w), 0) - round;
}

/** A solid of revolution, given by its radius at each height. */
export function lathe(
  x: number,
  y: number,
  z: number,
  bottom: number,
  top: number,
  radius: (height: number) => number,
): number {
  // Measured horizontally, which overstates the distance to a sloping side. Hence the factor of
  // 0.75 between bottom and top; beyond them, the distance to the flat end counts.
  const away = Math.hypot(x, z) - radius(clamp(y, bottom, top));
  const over = Math.max(bottom - y, y - top);
  return over > 0 ? Math.hypot(Math.max(0, away), over) : Math.max(away * 0.75, over);
}
