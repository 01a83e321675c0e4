import { checksum } from '../core/checksum.ts';

/*
 * Erases the place where photos and videos were taken, by overwriting it in the file. Everything else stays as it is, so
 * nothing has to be encoded again.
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

/** Coordinates as text. The second group of each is overwritten. */
const locationTexts = [
  // XMP, in photos
  /(exif:GPS\w+(?:="|>))([^"<]*)/g,
  // ISO 6709, in videos: +31.2304+121.4737/
  /()([+-]\d+\.\d+[+-]\d+\.\d+[-+.\d]*\/)/g,
];
/** The binary form in videos. Players skip a block called "free". */
const locationBlock = /loci(?=\0{4})/g;

const latin1 = new TextDecoder('latin1');

export function eraseLocation(bytes: Bytes): void {
  eraseGpsData(bytes);
  const text = latin1.decode(bytes);
  for (const pattern of locationTexts) {
    for (const { index, 1: before, 2: place } of text.matchAll(pattern)) {
      const start = index + before!.length;
      bytes.fill(0x20, start, start + place!.length);
    }
  }
  for (const { index } of text.matchAll(locationBlock)) bytes.set(new TextEncoder().encode('free'), index);
  if (text.startsWith('PNG', 1)) renewChecksums(bytes);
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

function renewChecksums(png: Bytes): void {
  const view = new DataView(png.buffer);
  for (let at = 8; at + 12 <= png.length;) {
    const end = at + 12 + view.getUint32(at);
    if (end > png.length) return;
    const content = png.subarray(at + 4, end - 4);
    if (latin1.decode(content.subarray(0, 4)) !== 'IDAT') view.setUint32(end - 4, checksum(content));
    at = end;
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
