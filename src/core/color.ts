/** A colour as one number: alpha, red, green, blue. */
export type Argb = number;

/** The colour for a style sheet, without its alpha. */
export function formatCssColor(color: Argb): string {
  return `#${(color & 0xffffff).toString(16).padStart(6, '0')}`;
}

/** An opaque colour of its three parts, each from 0 to 255. */
export function colorFromRgb([red, green, blue]: readonly [red: number, green: number, blue: number]): Argb {
  return ((255 << 24) | (red << 16) | (green << 8) | blue) >>> 0;
}

/** The form in which colours go to the drawing engine. */
export function rgbFromColor(color: Argb): readonly [red: number, green: number, blue: number] {
  return [(color >> 16) & 0xff, (color >> 8) & 0xff, color & 0xff];
}
