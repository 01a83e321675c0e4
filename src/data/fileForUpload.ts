import { drawScaled } from '../core/pixels/drawScaled.ts';
import { Problem } from '../core/problem.ts';
import { answerTask } from '../core/task.ts';
import {
  chunksOf,
  isLabel,
  orientationEntries,
  pictureWithoutLocation,
  segmentsOf,
  textChunks,
  videoWithoutLocation,
} from './eraseLocation.ts';
import { maxUntouchedBytes } from './uploadLimits.ts';

/*
 * A worker that prepares pictures and videos for upload. It removes the place where they were taken. Large pictures are
 * shrunk, which removes all metadata except for the AI label, and formats that not every browser shows become JPEG.
 */

type Bytes = Uint8Array<ArrayBuffer>;

export interface FileForUpload {
  readonly file: Blob;
  /** Keep the picture's size and quality. */
  readonly isOriginal: boolean;
  /** Allow animated GIFs. */
  readonly mayMove: boolean;
}

/** The service doesn't open larger ones. */
const maxPixels = 100_000_000;

async function prepare({ file, isOriginal, mayMove }: FileForUpload): Promise<Blob> {
  if (file.type.startsWith('video/')) return videoWithoutLocation(file);
  const picture = await createImageBitmap(file).catch(() => undefined);
  // Refuse damaged pictures, too: others would see only a part of them.
  if (!picture) throw new Problem('无法读取图片');
  try {
    const bytes = pictureWithoutLocation(new Uint8Array(await file.arrayBuffer()));
    const type = imageTypeOf(bytes);
    const isTaken = type !== undefined && (mayMove || type !== 'image/gif') && !isForPrint(bytes);
    const isSmall = isOriginal || file.size < maxUntouchedBytes;
    if (!isTaken || !isSmall || picture.width * picture.height > maxPixels)
      return await shrink(picture, type, bytes);
    return new Blob([bytes], { type });
  } finally {
    picture.close();
  }
}

/** Detected from the first bytes; undefined for formats that not every browser shows. */
function imageTypeOf(bytes: Bytes): string | undefined {
  const start = latin1.decode(bytes.subarray(0, 12));
  if (start.startsWith('PNG', 1)) return 'image/png';
  if (bytes[0] === 0xff && bytes[1] === 0xd8) return 'image/jpeg';
  if (start.startsWith('GIF8')) return 'image/gif';
  return /^RIFF.{4}WEBP/s.test(start) ? 'image/webp' : undefined;
}

async function shrink(picture: ImageBitmap, from: string | undefined, bytes: Bytes): Promise<Blob> {
  const scale = Math.min(1, Math.max(1920 / picture.width, 1080 / picture.height));
  const size = { width: Math.round(picture.width * scale), height: Math.round(picture.height * scale) };
  const type = from === 'image/png' || from === 'image/webp' ? from : 'image/jpeg';
  const draw = (as: string) =>
    drawScaled(picture, size, { isPaper: as === 'image/jpeg' }).convertToBlob({ type: as, quality: 0.8 });
  let sent = await draw(type);
  // Safari can't write WebP. It returns PNG instead, which would be far larger.
  if (sent.type !== type) sent = await draw('image/jpeg');
  const to = new Uint8Array(await sent.arrayBuffer());
  const parts = type === 'image/png' ? pngWithLabel(bytes, to) : jpegWithLabel(bytes, to);
  return parts ? new Blob([...parts], { type }) : sent;
}

const latin1 = new TextDecoder('latin1');

/** Whether a JPEG is in CMYK, which looks different in each program. */
const isForPrint = (bytes: Bytes) =>
  [...segmentsOf(bytes)].some(({ kind, segment }) => kind >= 0xc0 && kind <= 0xc2 && segment[9] === 4);

/** In a JPEG, the label is a segment before the image data. It goes after the first one, the JFIF header. */
function jpegWithLabel(from: Bytes, to: Bytes): readonly Bytes[] | undefined {
  const labels = [...segmentsOf(from)].flatMap(({ kind, segment }) =>
    kind === 0xe1 && isLabel(latin1.decode(segment)) ? [segment] : [],
  );
  if (labels.length === 0 || to[0] !== 0xff) return undefined;
  // A shrunk picture is already upright.
  for (const label of labels) {
    for (const entry of orientationEntries) {
      const at = latin1.decode(label).indexOf(entry);
      if (at >= 0) label.fill(0, at + 8, at + 12);
    }
  }
  const start = to[3] === 0xe0 ? 4 + ((to[4]! << 8) | to[5]!) : 2;
  return [to.subarray(0, start), ...labels, to.subarray(start)];
}

/** In a PNG, the label is a text chunk anywhere in the file. It goes before the end chunk. */
function pngWithLabel(from: Bytes, to: Bytes): readonly Bytes[] | undefined {
  const labels = [...chunksOf(from)].flatMap(({ name, chunk }) => (textChunks.includes(name) ? [chunk] : []));
  return labels.length > 0 ? [to.subarray(0, -12), ...labels, to.subarray(-12)] : undefined;
}

answerTask(prepare);
