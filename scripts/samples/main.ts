/*
 * Works through the families in order, runs each picture function that passes the command line
 * filter, and writes the results to one folder. A painting's stages come first with numbered
 * names, then the finished picture, then a film if the painting holds frames. The folder is
 * created before the loop because each write relies on it.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import sharp from 'sharp';
import { encodeFilm } from './studio/film.ts';
import type { Painting } from './studio/painting.ts';

/*
 * Paints the pictures of the sample community with the app's own engine and brushes:
 *
 *   npx tsx scripts/samples/main.ts [NAME …]
 */

type Picture = () => Painting | Promise<Painting>;

const families = [
  'landscapes',
  'city',
  'cats',
  'food',
  'ink',
  'watercolors',
  'skies',
  'avatars',
  'sketches',
  'abstracts',
  'people',
];
const folder = 'service/samples/pictures';

/** Larger pictures, mostly pencil drawings, are saved in lower quality. */
const maxBytes = 57 * 1024;

const save = async (name: string, picture: Buffer) => {
  let file: Buffer | undefined;
  // Every attempt starts again from the original picture, so widths don't compound: a 1080 wide
  // picture is tried at 1080 three times, then at 907, 810 and 713. The first result under the
  // limit ends the loop; otherwise the last one is written, whatever its size.
  for (const [quality, part] of [
    [68, 1],
    [60, 1],
    [52, 1],
    [52, 0.84],
    [46, 0.75],
    [42, 0.66],
  ] as const) {
    const { width } = await sharp(picture).metadata();
    const smaller = sharp(picture).resize({ width: Math.round(width * part) });
    file = await smaller.webp({ quality, effort: 6, smartSubsample: true }).toBuffer();
    if (file.length < maxBytes) break;
  }
  writeFileSync(`${folder}/${name}.webp`, file!);
  console.log(`${name}: ${(file!.length / 1024).toFixed(0)} KiB`);
};

mkdirSync(folder, { recursive: true });
const wanted = process.argv.slice(2);
for (const family of families) {
  const pictures = ((await import(`./${family}.ts`)) as { pictures: Record<string, Picture> }).pictures;
  for (const [name, paint] of Object.entries(pictures)) {
    if (wanted.length > 0 && !wanted.includes(name) && !wanted.includes(family)) continue;
    const painting = await paint();
    for (const [index, stage] of painting.stages.entries()) await save(`${name}-${index + 1}`, stage);
    await save(name, await painting.file());
    if (painting.frames.length > 0) {
      const film = await encodeFilm(painting);
      writeFileSync(`${folder}/${name}.mp4`, film);
      console.log(`${name}, the film: ${(film.length / 1024).toFixed(0)} KiB`);
    }
  }
}
