import { randomBytes } from 'node:crypto';
import { existsSync } from 'node:fs';
import { mkdir, readFile, rename, rm, stat, writeFile } from 'node:fs/promises';
import { setPriority } from 'node:os';
import { dirname } from 'node:path';
import { Worker } from 'node:worker_threads';
import sharp, { type Metadata, type Sharp } from 'sharp';
import type { Painting } from './ai/painter.ts';
import type { Job } from './ai/tasks.ts';

/*
 * A child process that opens pictures (see pictureJobs.ts). People can upload files that take hours and gigabytes to
 * decode, so it may be killed at any time.
 */

const megabyte = 1024 ** 2;
const maxMemory = 1200 * megabyte;
/** The next picture gets a new process if this one keeps more. */
const maxIdleMemory = 400 * megabyte;

const pictureLimits = { limitInputPixels: 100_000_000 };
/** Of all frames together. Larger animations take too long to resize, so their copies show only the first frame. */
const maxAnimationPixels = 20_000_000;
/** Even a tiny frame takes as long as one of this many pixels. */
const minFramePixels = 10_000;
/** A small file can hold so many frames that counting them takes minutes. */
const maxFrames = 5000;
/** Progressive JPEGs have about ten. Each takes time for the whole picture, even if it is empty. */
const maxScans = 100;
/** The first one that makes a copy no larger than its original. */
const qualities = [80, 30];
/** Larger originals could take too much of a phone's memory, so lists never show them. */
const maxOriginalPixels = 5_000_000;
/** The longest side that WebP supports. */
const maxWebpSide = 16_383;

// Requests have priority over pictures.
setPriority(5);
// Painting blocks the main thread, so a second one watches the memory, and whether the service still runs.
const watch = `const service = process.ppid;
  setInterval(() => {
    if (process.ppid !== service || process.memoryUsage.rss() > ${maxMemory}) process.kill(process.pid, 'SIGKILL');
  }, 100);`;
new Worker(watch, { eval: true, execArgv: [] }).unref();
// Without this, the process would finish its picture first.
process.on('disconnect', () => process.kill(process.pid, 'SIGKILL'));

// Every other format is refused unopened.
sharp.block({ operation: ['VipsForeignLoad'] });
sharp.unblock({ operation: ['Jpeg', 'Png', 'Webp', 'Nsgif'].map((format) => `VipsForeignLoad${format}`) });
sharp.cache(false);

const jobs = {
  /** Whether the file has this format, and can be displayed. */
  async check({ file, format }: { readonly file: string; readonly format: string }): Promise<boolean> {
    if (format === 'jpeg' && countScans(await readFile(file)) > maxScans) return false;
    const found = await sharp(file, { ...pictureLimits, animated: true }).metadata();
    if (found.format !== format || (found.pages ?? 1) > maxFrames) return false;
    // Resize it once: a picture that takes too long is refused now, not when others want to see it.
    await (await resized(file, 360)).picture.raw().toBuffer();
    return true;
  },

  /** Writes a copy that is at most this wide; an empty one if the original is small and takes fewer bytes. */
  async copy({
    file,
    width,
    copy,
  }: {
    readonly file: string;
    readonly width: number;
    readonly copy: string;
  }) {
    // Next to the original, where the service finds it if this process is killed.
    const partial = `${file}.${randomBytes(4).toString('hex')}`;
    await mkdir(dirname(copy), { recursive: true });
    await writeFile(partial, await copyOf(file, width), { flush: true });
    await rename(partial, copy);
    // Meanwhile the original may have been deleted.
    if (!existsSync(file)) await rm(copy, { force: true });
  },

  /** The size as displayed, after rotation. */
  async size(file: string): Promise<{ readonly width: number; readonly height: number }> {
    return shownSize(await sharp(file, pictureLimits).metadata());
  },

  toPng: (picture: Uint8Array): Promise<Uint8Array> =>
    sharp(picture, pictureLimits).png({ compressionLevel: 4 }).toBuffer(),

  paint: async (job: Job): Promise<Painting> => (await import('./ai/painter.ts')).paint(job),
};

export type PictureJobs = typeof jobs;

export interface PictureOrder {
  readonly name: keyof PictureJobs;
  readonly input: unknown;
}

export interface PictureAnswer {
  readonly outcome: { readonly result: unknown } | { readonly failure: string };
  /** Whether the process holds too much memory for another job. */
  readonly isTired: boolean;
}

/** Browsers turn JPEG and PNG pictures as their metadata says, but not WebP. */
const shownSize = ({ format, width, height, autoOrient }: Metadata) =>
  format === 'webp' ? { width, height } : autoOrient;

async function copyOf(file: string, width: number): Promise<Uint8Array> {
  const { size } = await stat(file);
  const { picture, isOriginalSmall } = await resized(file, width);
  for (const quality of qualities) {
    const copy = await picture.clone().webp({ quality }).toBuffer();
    if (copy.length <= size) return copy;
    // Pixel art, for example, which would be blurred below.
    if (isOriginalSmall) return new Uint8Array();
  }
  // Only for pictures made to waste space.
  return copyOf(file, Math.floor(width / 2));
}

async function resized(file: string, width: number): Promise<{ picture: Sharp; isOriginalSmall: boolean }> {
  const metadata = await sharp(file, pictureLimits).metadata();
  const { width: frameWidth, height: frameHeight, pages = 1, format } = metadata;
  const animated = Math.max(frameWidth * frameHeight, minFramePixels) * pages <= maxAnimationPixels;
  // Like browsers, show whatever can be read of a damaged file.
  const opened = sharp(file, { ...pictureLimits, animated, failOn: 'none' });
  const turned = format === 'webp' ? opened : opened.autoOrient();
  const shown = shownSize(metadata);
  return {
    picture: turned.resize({ width, height: maxWebpSide, fit: 'inside', withoutEnlargement: true }),
    isOriginalSmall: shown.width * shown.height <= maxOriginalPixels,
  };
}

/** Only up to the picture's end: phones append short films. */
function countScans(jpeg: Buffer): number {
  let count = 0;
  for (let at = jpeg.indexOf(0xff, 2); at >= 0 && at + 4 <= jpeg.length; at = jpeg.indexOf(0xff, at)) {
    const marker = jpeg[at + 1]!;
    if (marker === 0xd9) break;
    if (marker === 0xda) count += 1;
    // Neither fill bytes nor markers within a scan have a content with a length.
    if (marker === 0xff) at += 1;
    else if (marker <= 1 || (marker >= 0xd0 && marker <= 0xd8)) at += 2;
    else at += 2 + jpeg.readUInt16BE(at + 2);
  }
  return count;
}

process.on('message', ({ name, input }: PictureOrder) => {
  process.send!('begun');
  const run = jobs[name] as (input: unknown) => Promise<unknown>;
  const answer = (outcome: PictureAnswer['outcome']) => {
    const isTired = process.memoryUsage.rss() > maxIdleMemory;
    process.send!({ outcome, isTired } satisfies PictureAnswer);
  };
  run(input).then(
    (result) => answer({ result }),
    (error: unknown) => answer({ failure: error instanceof Error ? error.message : String(error) }),
  );
});
