import sharp from 'sharp';
import { cleanLines } from './pictures/cleanLines.ts';
import { comicPage } from './pictures/comic.ts';
import { flatColours } from './pictures/flatColours.ts';
import { lightIn, moodBackground, paintMood } from './pictures/mood.ts';
import { colorAt, distance, isPainted, type Picture, type Size } from './pictures/planes.ts';
import { takeColours, turnaroundSheet } from './pictures/references.ts';
import { repair } from './pictures/repair.ts';
import { TaskProblem, type Job } from './tasks.ts';

/* Makes pictures by arithmetic. It runs in a picture process (pictureProcess.ts). */

/** A PNG, or a message for the user. */
export type Painting = { readonly png: Uint8Array } | { readonly problem: string };

export async function paint(job: Job): Promise<Painting> {
  try {
    const { width, height, data } = await make(job);
    const png = await sharp(data, { raw: { width, height, channels: 4 } })
      .png({ compressionLevel: 4 })
      .toBuffer();
    return { png };
  } catch (error) {
    if (error instanceof TaskProblem) return { problem: error.message };
    throw error;
  }
}

async function make(job: Job): Promise<Picture> {
  const { workflowId, prompt, strength } = job;
  const picture = await read(job.picture);
  switch (workflowId) {
    case 'clean-lines':
      if (isPainted(picture)) throw new TaskProblem('画面已经上色，分不出线条。请先隐藏上色图层，只留下草稿');
      checkNotBlank(picture);
      return cleanLines(picture, strength);
    case 'flat-colours': {
      if (isPainted(picture)) {
        throw new TaskProblem('画面已经上色。请先隐藏上色图层，只留下线稿，再在要填色的地方点上几笔彩色');
      }
      checkNotBlank(picture);
      const filled = flatColours(picture, strength);
      if (!job.isLive && isClear(filled)) {
        throw new TaskProblem('还没有可以铺开的颜色，请先在线稿里点上几笔彩色');
      }
      return filled;
    }
    case 'manga':
      checkNotBlank(picture);
      return comicPage(picture, strength);
    case 'repair':
      if (!job.mask) throw new TaskProblem('请先用选区工具圈出要修补的地方');
      return repair(picture, await readMask(job.mask, picture), strength);
    case 'ref-dev': {
      // Not in parallel: each may need much memory until it is resized.
      const references: Picture[] = [];
      for (const path of job.references) references.push(await read(path));
      if (prompt.includes('三视图')) {
        // If the canvas is still empty, the role's own pictures are sent as references.
        const figures = [picture, ...references].filter((figure) => !isBlank(figure));
        if (figures.length === 0) throw new TaskProblem('请先画出角色的正面，或添加角色形象图片');
        return turnaroundSheet(figures, job.size);
      }
      if (references.length === 0) throw new TaskProblem('请先添加参考图');
      checkNotBlank(picture);
      return takeColours(picture, references, strength);
    }
    case 'img2img-final-v1': {
      const light = lightIn(prompt);
      if (!isBlank(picture)) return paintMood(picture, strength, light ?? lightIn('黄昏')!);
      if (light) return moodBackground(picture, light);
      throw new TaskProblem('本机只能加工已有的画，不能按文字画出新内容。可用：黄昏、夜、清晨');
    }
    default:
      throw new Error(`No case for the workflow ${workflowId}`);
  }
}

function checkNotBlank(picture: Picture): void {
  if (isBlank(picture)) throw new TaskProblem('画布还是空白的，请先画几笔');
}

/** Whether all pixels are transparent. */
function isClear({ data }: Picture): boolean {
  for (let at = 3; at < data.length; at += 4) if (data[at]) return false;
  return true;
}

function isBlank(picture: Picture): boolean {
  const first = colorAt(picture, 0);
  for (let i = 1; i < picture.width * picture.height; i += 1) {
    if (distance(colorAt(picture, i), first) > 24) return false;
  }
  return true;
}

/** Like browsers, accept whatever can be read of a damaged file. */
const readable = { limitInputPixels: 100_000_000, failOn: 'none' } as const;

/** The largest size that the app sends. References may be larger. */
const maxSide = 1360;

async function read(path: string): Promise<Picture> {
  const { data, info } = await sharp(path, readable)
    .autoOrient()
    .resize(maxSide, maxSide, { fit: 'inside', withoutEnlargement: true })
    .flatten({ background: '#ffffff' })
    .toColourspace('srgb')
    .ensureAlpha()
    .raw()
    .toBuffer({ resolveWithObject: true });
  return {
    width: info.width,
    height: info.height,
    data: new Uint8ClampedArray(data.buffer, data.byteOffset, data.length),
  };
}

/** The mask has the document's size, and is transparent where the picture is to be repaired. */
async function readMask(path: string, { width, height }: Size): Promise<Uint8Array> {
  const alpha = await sharp(path, readable)
    .ensureAlpha()
    .extractChannel(3)
    .resize(width, height, { fit: 'fill' })
    .raw()
    .toBuffer();
  const mask = Uint8Array.from(alpha, (value) => 255 - value);
  const count = mask.reduce((sum, value) => sum + (value > 0 ? 1 : 0), 0);
  if (count === 0) throw new TaskProblem('选区是空的，请重新圈选');
  if (count > 0.6 * mask.length) throw new TaskProblem('选区太大，周围没有足够的画面可以用来填补');
  return mask;
}
