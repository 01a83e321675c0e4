import { mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { chromium } from 'playwright';
import sharp from 'sharp';
import { browserPath, quietBrowserArgs } from './browser.ts';

/*
 * Draws the preview strokes of the built-in brushes with the app's engine. Run it after changing these brushes or the
 * way the engine draws, while `npm run dev` is running:
 *
 *   npx tsx scripts/make-brush-strokes.ts
 *
 * Settings: APP (address of the app).
 */
const { APP = 'http://localhost:3000' } = process.env;
const folder = new URL('../src/assets/strokes/', import.meta.url);

// The app only draws missing previews.
rmSync(folder, { recursive: true, force: true });
mkdirSync(folder);

const browser = await chromium.launch({ executablePath: browserPath(), args: quietBrowserArgs });
const page = await browser.newPage();
await page.goto(APP);
const strokes = await page.evaluate(async () => {
  const { strokePreviews } = (await import(
    '/src/brush/model/previews.ts' as string
  )) as typeof import('../src/brush/model/previews.ts');
  const { BrushLibrary } = (await import(
    '/src/brush/store/library.ts' as string
  )) as typeof import('../src/brush/store/library.ts');
  const { fileName, readBytes } = (await import(
    '/src/core/files.ts' as string
  )) as typeof import('../src/core/files.ts');
  const brushes = (await new BrushLibrary().groups()).flatMap((group) => group.brushes);
  for (;;) {
    const paths = await strokePreviews(brushes.map(({ settings }) => settings));
    const drawn = paths.filter((path) => path !== null);
    if (drawn.length === paths.length) {
      return Promise.all(drawn.map(async (path) => [fileName(path), [...(await readBytes(path))!]] as const));
    }
    await new Promise((resolve) => setTimeout(resolve, 500));
  }
});
await browser.close();
for (const [name, bytes] of strokes) {
  const small = sharp(Uint8Array.from(bytes)).png({ palette: true, effort: 10 });
  writeFileSync(new URL(name, folder), await small.toBuffer());
}
console.log(`${readdirSync(folder).length} strokes`);
