/** 3 × 3, row by row. */
export type Matrix3 = readonly [number, number, number, number, number, number, number, number, number];

export function invert([a, b, c, d, e, f, g, h, i]: Matrix3): Matrix3 | undefined {
  const determinant = a * (e * i - f * h) - b * (d * i - f * g) + c * (d * h - e * g);
  if (!Number.isFinite(determinant) || Math.abs(determinant) < 1e-12) return undefined;
  const cofactors = [
    e * i - f * h,
    c * h - b * i,
    b * f - c * e,
    f * g - d * i,
    a * i - c * g,
    c * d - a * f,
    d * h - e * g,
    b * g - a * h,
    a * e - b * d,
  ];
  return cofactors.map((value) => value / determinant) as unknown as Matrix3;
}

export function applyMatrix(
  [a, b, c, d, e, f, g, h, i]: Matrix3,
  x: number,
  y: number,
): readonly [number, number] {
  const w = g * x + h * y + i;
  return [(a * x + b * y + c) / w, (d * x + e * y + f) / w];
}
