/*
 * Turns a painting's recorded changes into a film 640 pixels wide. It bundles the encoder in
 * memory, opens a browser page that imports it, replays the changes there on a canvas and returns
 * the encoded bytes.
 */
import { build, type Rolldown } from 'vite';
import { withBrowser } from '../../bench/pages.ts';
import type { Painting } from './painting.ts';

const framesPerSecond = 20;
const width = 640;

/** Encodes a painting's film like the app does, in a browser. Resolves to an MP4 file. */
export async function encodeFilm(painting: Painting): Promise<Buffer> {
  const finished = { ...painting.picture.whole, pixels: painting.picture.words };
  // At 20 frames per second the finished picture shows for half a second at the start and 1.5
  // seconds at the end, with one frame per change between.
  const changes = [
    // Players show the first frame until somebody plays the film.
    { ...finished, frames: 10 },
    ...painting.frames.map((change) => ({ ...change, frames: 1 })),
    { ...finished, frames: 30 },
  ];
  // Pixels travel as base64 because the page receives a serialised copy of this object. A painting
  // of 1440 by 1000 gives a height of 444.
  const input = {
    from: { width: painting.width, height: painting.height },
    // Encoders want even sizes.
    to: { width, height: Math.round((width * painting.height) / painting.width / 2) * 2 },
    changes: changes.map(({ pixels, ...change }) => ({
      ...change,
      data: Buffer.from(pixels.buffer).toString('base64'),
    })),
    framesPerSecond,
  };
  const [built] = (await build({
    configFile: false,
    logLevel: 'error',
    build: { write: false, lib: { entry: 'host/filmEncoder.ts', formats: ['es'] } },
  })) as Rolldown.RolldownOutput[];
  const body = built!.output[0].code;
  return withBrowser(async (browser) => {
    const page = await browser.newPage();
    // Browsers encode only for pages of secure origins. This one displays the script that it then imports.
    await page.route('**', (route) => route.fulfill({ contentType: 'text/javascript', body }));
    await page.goto('http://localhost/filmEncoder.js');
    // This function runs inside the page, so it can use only its argument and the page's own
    // globals.
    const bytes = await page.evaluate(async ({ from, to, changes, framesPerSecond }) => {
      const { FilmEncoder } = (await import(location.href)) as typeof import('../../../host/filmEncoder.ts');
      const encoder = await FilmEncoder.start(to.width, to.height, framesPerSecond);
      const picture = new OffscreenCanvas(from.width, from.height).getContext('2d')!;
      const frame = new OffscreenCanvas(to.width, to.height).getContext('2d', { willReadFrequently: true })!;
      frame.imageSmoothingQuality = 'high';
      for (const { data, frames, left, top, width } of changes) {
        const response = await fetch(`data:;base64,${data}`);
        const pixels = new Uint8ClampedArray(await response.arrayBuffer());
        // The canvas keeps its content between changes, so a change needs to carry only its own
        // rectangle. This width is the change's, not the film's.
        picture.putImageData(new ImageData(pixels, width), left, top);
        frame.drawImage(picture.canvas, 0, 0, to.width, to.height);
        const bytes = new Uint8Array(frame.getImageData(0, 0, to.width, to.height).data.buffer);
        for (let i = 0; i < frames; i += 1) await encoder.append(bytes, to.width, to.height);
      }
      // A plain array of numbers survives the way back from the page; it becomes a Buffer again
      // outside.
      return [...new Uint8Array(await encoder.finish())];
    }, input);
    return Buffer.from(bytes);
  });
}
