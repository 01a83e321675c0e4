import { checksum } from '../core/checksum.ts';
import { drawScaled } from '../core/pixels/drawScaled.ts';
import { Problem } from '../core/problem.ts';
import { answerTask } from '../core/task.ts';

/*
 * A worker that prepares pictures for upload. It shrinks them, converts them to a format that every browser shows, and
 * strips the metadata except for the AI label.
 */

type Bytes = Uint8Array<ArrayBuffer>;

async function prepare(file: Blob): Promise<Blob> {
  const picture = await createImageBitmap(file).catch(() => undefined);
  if (!picture) throw new Problem('无法读取图片');
  const scale = Math.min(1, Math.max(1920 / picture.width, 1080 / picture.height));
  const size = { width: Math.round(picture.width * scale), height: Math.round(picture.height * scale) };
  const type = file.type === 'image/png' || file.type === 'image/webp' ? file.type : 'image/jpeg';
  const draw = (as: string) =>
    drawScaled(picture, size, { isPaper: as === 'image/jpeg' }).convertToBlob({ type: as, quality: 0.8 });
  let sent = await draw(type);
  // Safari writes no WebP but PNG, which would be far larger.
  if (sent.type !== type) sent = await draw('image/jpeg');
  const [from, to] = [new Uint8Array(await file.arrayBuffer()), new Uint8Array(await sent.arrayBuffer())];
  const parts = type === 'image/png' ? pngWithLabel(from, to) : jpegWithLabel(from, to);
  return parts ? new Blob([...parts], { type }) : sent;
}

const latin1 = new TextDecoder('latin1');
const isLabel = (part: Uint8Array) => {
  const text = latin1.decode(part);
  return /aigc/i.test(text) && !text.includes('exif:GPS');
};

/** In a JPEG, the label is a segment before the image data. It goes after the first one, the JFIF header. */
function jpegWithLabel(from: Bytes, to: Bytes): readonly Bytes[] | undefined {
  const labels: Bytes[] = [];
  for (let at = 2; from[0] === 0xff && from[at] === 0xff && from[at + 1] !== 0xda;) {
    const end = at + 2 + ((from[at + 2]! << 8) | from[at + 3]!);
    const segment = from.subarray(at, end);
    if (from[at + 1] === 0xe1 && isLabel(segment)) labels.push(segment);
    at = end;
  }
  if (labels.length === 0 || to[0] !== 0xff) return undefined;
  const start = to[3] === 0xe0 ? 4 + ((to[4]! << 8) | to[5]!) : 2;
  return [to.subarray(0, start), ...labels, to.subarray(start)];
}

const textChunks = ['tEXt', 'iTXt'];

/** In a PNG, the label is a text chunk anywhere in the file. It goes before the end chunk. */
function pngWithLabel(from: Bytes, to: Bytes): readonly Bytes[] | undefined {
  const labels: Bytes[] = [];
  const view = new DataView(from.buffer);
  for (let at = 8; at + 12 <= from.length;) {
    const end = at + 12 + view.getUint32(at);
    const content = from.subarray(at + 4, end - 4);
    const isText = textChunks.includes(latin1.decode(content.subarray(0, 4)));
    const isSound = end <= from.length && checksum(content) === view.getUint32(end - 4);
    if (isText && isSound && isLabel(content)) labels.push(from.subarray(at, end));
    at = end;
  }
  return labels.length > 0 ? [to.subarray(0, -12), ...labels, to.subarray(-12)] : undefined;
}

answerTask(prepare);
