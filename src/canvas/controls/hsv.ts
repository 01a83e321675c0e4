import { colorFromRgb, type Argb } from '../../core/color.ts';

/** Hue in degrees; saturation and brightness from 0 to 1. */
export interface Hsv {
  readonly hue: number;
  readonly saturation: number;
  readonly brightness: number;
}

export function hsvFromColor(color: Argb): Hsv {
  const [red, green, blue] = [16, 8, 0].map((shift) => ((color >>> shift) & 255) / 255) as [
    number,
    number,
    number,
  ];
  const most = Math.max(red, green, blue);
  const span = most - Math.min(red, green, blue);
  const sixth = () => {
    if (span === 0) return 0;
    if (most === red) return ((green - blue) / span + 6) % 6;
    return most === green ? (blue - red) / span + 2 : (red - green) / span + 4;
  };
  return { hue: sixth() * 60, saturation: most && span / most, brightness: most };
}

export function colorFromHsv({ hue, saturation, brightness }: Hsv): Argb {
  const channel = (offset: number) => {
    const place = (offset + hue / 60) % 6;
    const part = brightness * (1 - saturation * Math.max(0, Math.min(place, 4 - place, 1)));
    return Math.round(part * 255);
  };
  return colorFromRgb([channel(5), channel(3), channel(1)]);
}
