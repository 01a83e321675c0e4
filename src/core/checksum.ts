/** Eight tables of 256 entries: the effect of a byte that is followed by 0 to 7 others. */
const tables = new Uint32Array(8 * 256);
for (let i = 0; i < tables.length; i += 1) {
  let value = i < 256 ? i : tables[i - 256]!;
  for (let bit = 0; bit < 8; bit += 1) value = value & 1 ? 0xedb88320 ^ (value >>> 1) : value >>> 1;
  tables[i] = value;
}

/** CRC-32, as in PNG files and zip archives. Takes eight bytes at once, since it reads every opened layer. */
export function checksum(bytes: Uint8Array): number {
  let value = -1;
  const addBytes = (from: number, to: number) => {
    for (let i = from; i < to; i += 1) value = tables[(value ^ bytes[i]!) & 255]! ^ (value >>> 8);
  };
  const start = -bytes.byteOffset & 3;
  const pairs = Math.max(0, (bytes.length - start) >> 3);
  const words = new Int32Array(bytes.buffer, pairs && bytes.byteOffset + start, pairs * 2);
  addBytes(0, Math.min(start, bytes.length));
  for (let i = 0; i < words.length; i += 2) {
    const [a, b] = [value ^ words[i]!, words[i + 1]!];
    value =
      tables[1792 + (a & 255)]! ^
      tables[1536 + ((a >>> 8) & 255)]! ^
      tables[1280 + ((a >>> 16) & 255)]! ^
      tables[1024 + (a >>> 24)]! ^
      tables[768 + (b & 255)]! ^
      tables[512 + ((b >>> 8) & 255)]! ^
      tables[256 + ((b >>> 16) & 255)]! ^
      tables[b >>> 24]!;
  }
  addBytes(start + words.byteLength, bytes.length);
  return ~value >>> 0;
}
