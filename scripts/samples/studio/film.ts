import { build, type Rolldown } from 'vite';
import { withBrowser } from '../../bench/pages.ts';
import type { Painting } from './painting.ts';

const framesPerSecond = 20;
/** How long the finished picture stays. */
const lastFrames = 30;
const width = 640;

/** Encodes a painting's film like the app does, in a browser. Resolves to an MP4 file. */
export async function encodeFilm(painting: Painting): Promise<Buffer> {
  const input = {
    from: { width: painting.width, height: painting.height },
    // Encoders want even sizes.
    to: { width, height: Math.round((width * painting.height) / painting.width / 2) * 2 },
    changes: painting.frames.map(({ pixels, ...rect }) => ({
      ...rect,
      data: Buffer.from(pixels.buffer).toString('base64'),
    })),
    framesPerSecond,
    lastFrames,
  };
  const [built] = (await build({
    configFile: false,
    logLevel: 'error',
    build: { write: false, lib: { entry: 'host/filmEncoder.ts', formats: ['es'] } },
  })) as Rolldown.RolldownOutput[];
  const body = built!.output[0].code;
  return await withBrowser(async (browser) => {
    const page = await browser.newPage();
    // Browsers encode only for pages of secure origins. This one displays the script that it then imports.
    await page.route('**', (route) => route.fulfill({ contentType: 'text/javascript', body }));
    await page.goto('http://localhost/filmEncoder.js');
    const bytes = await page.evaluate(async ({ from, to, changes, framesPerSecond, lastFrames }) => {
      const { FilmEncoder } = (await import(location.href)) as typeof import('../../../host/filmEncoder.ts');
      const encoder = await FilmEncoder.start(to.width, to.height, framesPerSecond);
      const picture = new OffscreenCanvas(from.width, from.height).getContext('2d')!;
      const frame = new OffscreenCanvas(to.width, to.height).getContext('2d', { willReadFrequently: true })!;
      frame.imageSmoothingQuality = 'high';
      for (let i = 0; i < changes.length + lastFrames; i += 1) {
        const change = changes[i];
        if (change) {
          const response = await fetch(`data:;base64,${change.data}`);
          const data = new Uint8ClampedArray(await response.arrayBuffer());
          picture.putImageData(new ImageData(data, change.width), change.left, change.top);
          frame.drawImage(picture.canvas, 0, 0, to.width, to.height);
        }
        const { data } = frame.getImageData(0, 0, to.width, to.height);
        await encoder.append(new Uint8Array(data.buffer), to.width, to.height);
      }
      return [...new Uint8Array(await encoder.finish())];
    }, input);
    return Buffer.from(bytes);
  });
}
