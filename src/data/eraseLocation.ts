import { unzlibSync } from 'fflate';
import { joinBytes, pngChunk } from '../core/pixels/png.ts';

/*
 * Erases the place where photos and videos were taken: coordinates and names. Pixels stay as they are, so nothing has
 * to be encoded again. Of all texts in a picture, only the AI label stays, since any other may name the place.
 */

type Bytes = Uint8Array<ArrayBuffer>;

/** The entry in a photo's EXIF data that says where the GPS data are, and how that block begins. */
const gpsPointers = [
  { isLittleEndian: false, entry: [0x88, 0x25, 0, 4, 0, 0, 0, 1], start: 0x4d4d002a },
  { isLittleEndian: true, entry: [0x25, 0x88, 4, 0, 1, 0, 0, 0], start: 0x49492a00 },
];
/** Bytes per value, by the type's number. */
const valueSizes = [0, 1, 1, 2, 4, 8, 1, 1, 2, 4, 8];
const maxGpsEntries = 100;

/** XMP, which all formats can contain. Without zeros, which only other data have. */
const xmpPackets = /<rdf:RDF[^\0]*?<\/rdf:RDF>/g;
/** Coordinates in videos, as in ISO 6709: +31.2304+121.4737/ */
const coordinates = /[+-]\d+\.\d+[+-]\d+\.\d+[-+.\d]*\//g;
/** The binary form in videos. Players skip a block called "free". */
const locationBlock = /loci(?=\0{4})/g;

const latin1 = new TextDecoder('latin1');

export function pictureWithoutLocation(picture: Bytes): Bytes {
  if (latin1.decode(picture.subarray(1, 4)) === 'PNG') {
    const parts = Array.from(chunksOf(picture), (part) => chunkWithoutLocation(part));
    return joinBytes([picture.subarray(0, 8), ...parts]);
  }
  for (const { kind, segment } of segmentsOf(picture)) {
    const content = segment.subarray(4);
    if (!textSegments.includes(kind)) continue;
    if (latin1.decode(content.subarray(0, 4)) === 'Exif') eraseExif(content.subarray(6));
    else eraseText(content);
  }
  for (const { name, chunk } of webpChunksOf(picture)) if (name === 'EXIF') eraseExif(chunk.subarray(8));
  eraseLocation(picture);
  return picture;
}

function eraseLocation(bytes: Bytes): void {
  eraseGpsData(bytes);
  const text = latin1.decode(bytes);
  const erase = (pattern: RegExp, eraseIn: (part: Bytes) => void) => {
    for (const { index, 0: found } of text.matchAll(pattern))
      eraseIn(bytes.subarray(index, index + found.length));
  };
  erase(xmpPackets, eraseText);
  erase(coordinates, (part) => part.fill(space));
  erase(locationBlock, (part) => part.set(new TextEncoder().encode('free')));
}

const space = 0x20;
export const isLabel = (text: string) => /aigc/i.test(text);

/** Erases a text, but not an AI label in it. Around a label, XMP stays valid: only its values are erased. */
function eraseText(bytes: Bytes): void {
  const text = latin1.decode(bytes);
  if (!isLabel(text)) {
    bytes.fill(space);
    return;
  }
  if (!text.includes('<rdf:')) return;
  const start = text.search(/<[\w:]*aigc/i);
  const end = start < 0 ? start : text.toLowerCase().lastIndexOf('aigc>');
  for (const { index, 0: found, 1: name = '' } of text.matchAll(
    /([\w:.-]+)\s*=\s*(?:"[^"]*"|'[^']*')|>[^<>]+/g,
  )) {
    if ((index >= start && index < end) || /^xmlns|^rdf:parseType$|aigc$/i.test(name)) continue;
    const from = index + (name ? found.search(/["']/) + 1 : 1);
    bytes.fill(space, from, index + found.length - (name ? 1 : 0));
  }
}

/** In EXIF data, in either byte order. The value follows. */
export const orientationEntries = ['\x01\x12\0\x03\0\0\0\x01', '\x12\x01\x03\0\x01\0\0\0'];

/** Keeps only how the picture is turned. Data with an AI label stay. */
function eraseExif(bytes: Bytes): void {
  const text = latin1.decode(bytes);
  if (isLabel(text)) return;
  const at = Math.max(...orientationEntries.map((entry) => text.indexOf(entry)));
  const orientation = at < 0 ? 1 : bytes[at + 8]! | bytes[at + 9]!;
  const kept = [77, 77, 0, 42, 0, 0, 0, 8, 0, 1, 1, 0x12, 0, 3, 0, 0, 0, 1, 0, orientation];
  bytes.fill(0);
  if (bytes.length > kept.length) bytes.set(kept);
}

/** XMP, data for print, and comments. */
const textSegments = [0xe1, 0xed, 0xfe];

/** The parts of a JPEG before its pixels. */
export function* segmentsOf(jpeg: Bytes): Generator<{ readonly kind: number; readonly segment: Bytes }> {
  for (let at = 2; jpeg[0] === 0xff && jpeg[at] === 0xff && jpeg[at + 1] !== 0xda;) {
    const end = at + 2 + ((jpeg[at + 2]! << 8) | jpeg[at + 3]!);
    yield { kind: jpeg[at + 1]!, segment: jpeg.subarray(at, end) };
    at = end;
  }
}

interface Chunk {
  readonly name: string;
  readonly chunk: Bytes;
}

export function* chunksOf(png: Bytes): Generator<Chunk> {
  const view = new DataView(png.buffer);
  for (let at = 8; at + 12 <= png.length;) {
    const end = at + 12 + view.getUint32(at);
    yield { name: latin1.decode(png.subarray(at + 4, at + 8)), chunk: png.subarray(at, end) };
    at = end;
  }
}

function* webpChunksOf(webp: Bytes): Generator<Chunk> {
  if (latin1.decode(webp.subarray(8, 12)) !== 'WEBP') return;
  const view = new DataView(webp.buffer);
  for (let at = 12; at + 8 <= webp.length;) {
    const end = at + 8 + view.getUint32(at + 4, true);
    yield { name: latin1.decode(webp.subarray(at, at + 4)), chunk: webp.subarray(at, end) };
    at = end + (end % 2);
  }
}

export const textChunks = ['tEXt', 'zTXt', 'iTXt'];

function chunkWithoutLocation({ name, chunk }: Chunk): Bytes {
  if (textChunks.includes(name)) return labelIn(name, chunk) ?? new Uint8Array();
  if (name !== 'eXIf') return chunk;
  const exif = chunk.slice(8, -4);
  eraseExif(exif);
  eraseGpsData(exif);
  return pngChunk(name, exif);
}

const xmpKeyword = 'XML:com.adobe.xmp\0';
/** Without a limit, a small file could fill the memory. */
const maxXmpBytes = 1024 ** 2;

/** Where the text begins after the keyword. XMP has neither a language nor a translated keyword. */
const textStarts: Readonly<Record<string, number>> = { tEXt: 0, zTXt: 1, iTXt: 4 };

function xmpOf(name: string, content: Uint8Array): Bytes | undefined {
  const text = content.slice(xmpKeyword.length + textStarts[name]!);
  const isCompressed = name === 'zTXt' || (name === 'iTXt' && content[xmpKeyword.length] !== 0);
  if (!isCompressed) return text;
  try {
    return unzlibSync(text, { out: new Uint8Array(maxXmpBytes) });
  } catch {
    return undefined;
  }
}

/** What stays of a text chunk. */
function labelIn(name: string, chunk: Bytes): Bytes | undefined {
  const content = chunk.subarray(8, -4);
  const text = latin1.decode(content);
  if (!text.startsWith(xmpKeyword)) return isLabel(text) ? chunk : undefined;
  const xmp = xmpOf(name, content);
  if (!xmp || !isLabel(latin1.decode(xmp))) return undefined;
  eraseText(xmp);
  return pngChunk('iTXt', joinBytes([new TextEncoder().encode(`${xmpKeyword}\0\0\0\0`), xmp]));
}

function eraseGpsData(bytes: Bytes): void {
  const view = new DataView(bytes.buffer);
  for (const { isLittleEndian, entry, start } of gpsPointers) {
    for (let at = bytes.indexOf(entry[0]!); at >= 0; at = bytes.indexOf(entry[0]!, at + 1)) {
      if (at + 12 > bytes.length || entry.some((byte, index) => bytes[at + index] !== byte)) continue;
      let exif = at;
      while (exif > 0 && view.getUint32(exif) !== start) exif -= 1;
      const gps = exif + view.getUint32(at + 8, isLittleEndian);
      const count = gps + 2 <= bytes.length ? view.getUint16(gps, isLittleEndian) : 0;
      const end = gps + 2 + count * 12;
      if (count > maxGpsEntries || end > bytes.length) continue;
      for (let tag = gps + 2; tag < end; tag += 12) {
        const size =
          (valueSizes[view.getUint16(tag + 2, isLittleEndian)] ?? 0) *
          view.getUint32(tag + 4, isLittleEndian);
        // Longer values are elsewhere.
        const value = exif + view.getUint32(tag + 8, isLittleEndian);
        if (size > 4) bytes.fill(0, value, value + size);
      }
      bytes.fill(0, gps, end);
    }
  }
}

/** Reads only what describes the video, not its pictures and sound. */
export async function videoWithoutLocation(video: Blob): Promise<Blob> {
  const parts: BlobPart[] = [];
  for (let at = 0; at < video.size;) {
    const header = new DataView(await video.slice(at, at + 16).arrayBuffer());
    // Without a size, the block goes on to the end.
    let size = header.byteLength < 8 ? 0 : header.getUint32(0);
    if (size === 1 && header.byteLength === 16) size = Number(header.getBigUint64(8));
    const end = size < 8 ? video.size : at + size;
    const block = video.slice(at, end);
    if (latin1.decode(header.buffer.slice(4, 8)) === 'mdat') parts.push(block);
    else {
      const bytes = new Uint8Array(await block.arrayBuffer());
      eraseLocation(bytes);
      parts.push(bytes);
    }
    at = end;
  }
  return new Blob(parts, { type: video.type });
}
