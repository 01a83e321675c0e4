import { isLocalFile, readFile } from '../core/files.ts';
import { transfer } from '../data/transfer.ts';

/** Loads an original picture from a URL or a file. */
export async function fetchPicture(source: string, timeout?: number): Promise<Blob> {
  if (isLocalFile(source)) {
    const file = await readFile(source);
    if (!file) throw new Error(`${source} is not there`);
    return file;
  }
  const request = { method: 'GET', url: source, responseType: 'blob' } as const;
  const { body } = await transfer(timeout === undefined ? request : { ...request, timeout });
  const picture = body as Blob;
  if (picture.size === 0) throw new Error('The picture is empty');
  return picture;
}

/** Loads an image that can be drawn at once. SVG works too. */
export async function loadAsset(url: string): Promise<HTMLImageElement> {
  const image = new Image();
  image.src = url;
  await image.decode();
  return image;
}

/** Detected from the first bytes. */
export async function imageExtensionOf(picture: Blob): Promise<'jpg' | 'png'> {
  const [first, second] = new Uint8Array(await picture.slice(0, 2).arrayBuffer());
  return first === 0xff && second === 0xd8 ? 'jpg' : 'png';
}
