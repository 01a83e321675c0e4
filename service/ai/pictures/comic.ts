import { cleanLines } from './cleanLines.ts';
import { smoothLight } from './mood.ts';
import { clamp, extreme, mean, planeOf, scaleOf, smoothStep, type Picture } from './planes.ts';

/** A black-and-white comic page: lines in ink, and screentone dots in place of colours. */
export function comicPage(picture: Picture, strength: number): Picture {
  const { width, height } = picture;
  const scale = scaleOf(picture);
  const lines = cleanLines(picture, 0.35, 'lines alone').data;
  const { light } = smoothLight(picture, Math.max(1, Math.round(3 * scale)));
  // Removes the lines, which would otherwise get dots around them.
  const reach = Math.max(1, Math.round(3 * scale));
  const background = extreme(extreme(light, picture, reach, 'highest'), picture, reach, 'lowest');
  // Strong red and blue look dark, but filling them with ink would swallow the lines. Their brightest channel tells
  // them from black.
  const value = mean(
    planeOf(picture, (red, green, blue) => Math.max(red, green, blue)),
    picture,
    reach,
  );
  const distance = Math.max(4, 7 * scale);
  const tones = [0, 0.22, 0.4, 0.62] as const;
  const data = new Uint8ClampedArray(picture.data.length);
  for (let y = 0, i = 0; y < height; y += 1) {
    for (let x = 0; x < width; x += 1, i += 1) {
      const dark = clamp((1 - background[i]!) * (0.7 + 0.6 * strength));
      const tone = tones[dark < 0.22 ? 0 : dark < 0.42 ? 1 : dark < 0.62 ? 2 : 3];
      // The grid of dots is turned by 45°.
      const [u, v] = [(x + y) / (distance * Math.SQRT2), (x - y) / (distance * Math.SQRT2)];
      const distanceToDot = Math.hypot(u - Math.round(u), v - Math.round(v));
      const radius = Math.sqrt(tone / Math.PI);
      const edge = 0.7 / distance;
      const dot = tone === 0 ? 0 : 1 - smoothStep(radius - edge, radius + edge, distanceToDot);
      const ink = dark > 0.68 && value[i]! < 0.4 ? 1 : Math.max(dot, lines[i * 4 + 3]! / 255);
      data[i * 4] = 255 - 229 * ink;
      data[i * 4 + 1] = 255 - 231 * ink;
      data[i * 4 + 2] = 255 - 223 * ink;
      data[i * 4 + 3] = 255;
    }
  }
  return { width, height, data };
}
