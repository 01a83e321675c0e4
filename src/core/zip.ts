import { inflateSync, Zip, ZipDeflate } from 'fflate';
import { checksum } from './checksum.ts';
import { Problem } from './problem.ts';

/*
 * Zip archives. Handles one file at a time, so memory use depends on the largest file, not on the archive. The work is
 * synchronous, so it belongs in a worker.
 */

interface ZipEntry {
  readonly size: number;
  /** Fails if the checksum doesn't match. */
  readonly read: () => Promise<Uint8Array<ArrayBuffer>>;
}

const damaged = () => new Problem('文件已损坏或不完整，无法导入');
const tooLarge = () => new Problem('文件过大，无法导入');

const endMark = 0x06054b50;
const entryMark = 0x02014b50;
const contentMark = 0x04034b50;
/** An archive can end with a comment. */
const maxEndSize = 22 + 0xffff;
const maxListSize = 64 * 1024 ** 2;
const maxEntrySize = 512 * 1024 ** 2;
const maxTotalSize = 4 * 1024 ** 3;
/** The highest possible compression ratio. A file that claims more is a zip bomb. */
const maxRatio = 1040;

const viewOf = async (part: Blob) => new DataView(await part.arrayBuffer());

/** Files by name, without folders. If a name occurs twice, the last file counts. */
export async function openZip(file: Blob): Promise<ReadonlyMap<string, ZipEntry>> {
  const tailStart = Math.max(0, file.size - maxEndSize);
  const tail = await viewOf(file.slice(tailStart));
  let end = tail.byteLength - 22;
  while (end >= 0 && tail.getUint32(end, true) !== endMark) end -= 1;
  if (end < 0) throw damaged();
  const [count, size, start] = [
    tail.getUint16(end + 10, true),
    tail.getUint32(end + 12, true),
    tail.getUint32(end + 16, true),
  ];
  if (start === 0xffffffff || size > maxListSize) throw tooLarge();
  if (start + size > tailStart + end) throw damaged();
  const list = await viewOf(file.slice(start, start + size));
  const entries = new Map<string, ZipEntry>();
  let sum = 0;
  for (let i = 0, at = 0; i < count; i += 1) {
    if (at + 46 > size || list.getUint32(at, true) !== entryMark) throw damaged();
    const flags = list.getUint16(at + 8, true);
    const method = list.getUint16(at + 10, true);
    const sumOfBytes = list.getUint32(at + 16, true);
    const packedSize = list.getUint32(at + 20, true);
    const fullSize = list.getUint32(at + 24, true);
    const nameLength = list.getUint16(at + 28, true);
    const extraLength = list.getUint16(at + 30, true);
    const commentLength = list.getUint16(at + 32, true);
    const place = list.getUint32(at + 42, true);
    if (at + 46 + nameLength > size) throw damaged();
    const name = new TextDecoder().decode(new Uint8Array(list.buffer, at + 46, nameLength));
    at += 46 + nameLength + extraLength + commentLength;
    if (name.endsWith('/')) continue;
    if (flags & 1) throw new Problem('文件已加密，无法导入');
    sum += fullSize;
    if (fullSize > maxEntrySize || sum > maxTotalSize) throw tooLarge();
    if ((method !== 0 && method !== 8) || fullSize > (packedSize + 1) * maxRatio) throw damaged();
    entries.set(name, {
      size: fullSize,
      read: async () => {
        const head = await viewOf(file.slice(place, place + 30));
        if (head.byteLength < 30 || head.getUint32(0, true) !== contentMark) throw damaged();
        const from = place + 30 + head.getUint16(26, true) + head.getUint16(28, true);
        const packed = new Uint8Array(await file.slice(from, from + packedSize).arrayBuffer());
        const bytes = method === 0 ? packed : inflate(packed, fullSize);
        if (bytes.length !== fullSize || checksum(bytes) !== sumOfBytes) throw damaged();
        return bytes;
      },
    });
  }
  return entries;
}

function inflate(packed: Uint8Array, size: number): Uint8Array<ArrayBuffer> {
  try {
    return inflateSync(packed, { out: new Uint8Array(size) }) as Uint8Array<ArrayBuffer>;
  } catch {
    throw damaged();
  }
}

/** Keeps the order of the files. `isPacked` files, such as pictures, are stored without compression. */
export async function writeZip(
  files: readonly {
    readonly name: string;
    readonly isPacked: boolean;
    readonly read: () => Promise<Uint8Array>;
  }[],
): Promise<Blob> {
  const parts: Blob[] = [];
  let written: BlobPart[] = [];
  let sum = 0;
  const zip = new Zip((error, chunk) => {
    if (error) throw error;
    written.push(chunk as Uint8Array<ArrayBuffer>);
  });
  for (const { name, isPacked, read } of files) {
    const file = new ZipDeflate(name, { level: isPacked ? 0 : 6 });
    Object.assign(file, { os: 3, attrs: 0o100644 << 16 });
    const bytes = await read();
    sum += bytes.length;
    // `openZip` would refuse it.
    if (sum > maxTotalSize) throw new Problem('文件过大，无法导出');
    zip.add(file);
    file.push(bytes, true);
    // Browsers can keep blobs on disk.
    parts.push(new Blob(written));
    written = [];
  }
  zip.end();
  return new Blob([...parts, ...written]);
}
