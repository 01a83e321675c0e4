/** 0xAARRGGBB. */
export type Argb = number;

/** Channels from 0 to 255. */
export type Rgb = readonly [red: number, green: number, blue: number];

/** Drops the alpha. */
export function formatCssColor(color: Argb): string {
  return `#${(color & 0xffffff).toString(16).padStart(6, '0')}`;
}

/** Opaque. */
export function colorFromRgb([red, green, blue]: Rgb): Argb {
  return ((255 << 24) | (red << 16) | (green << 8) | blue) >>> 0;
}

/** The drawing engine takes colours in this form. */
export function rgbFromColor(color: Argb): Rgb {
  return [(color >> 16) & 0xff, (color >> 8) & 0xff, color & 0xff];
}
