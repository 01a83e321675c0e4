/**
 * A JPEG of 10000 × 10000 pixels that takes a decoder about 10 ms for each scan, although a scan has only 140 bytes.
 */
export function slowJpeg(scans: number): Uint8Array<ArrayBuffer> {
  const side = 10_000;
  const blocks = Math.ceil(side / 8) ** 2;
  const sideBytes = [side >> 8, side & 255];
  const table = (id: number, symbol: number) => [0xff, 0xc4, 0, 20, id, 1, ...Buffer.alloc(15), symbol];
  const scan = (from: number, to: number) => [0xff, 0xda, 0, 8, 1, 1, 0, from, to, 0];
  const quantization = [0xff, 0xdb, 0, 67, 0, ...Buffer.alloc(64, 1)];
  const frame = [0xff, 0xc2, 0, 11, 8, ...sideBytes, ...sideBytes, 1, 1, 0x11, 0];
  const start = [
    0xff,
    0xd8,
    ...quantization,
    ...frame,
    // The code "0" means an unchanged brightness in the first scan, and a run of empty blocks in the others.
    ...table(0x00, 0),
    ...table(0x10, 0xe0),
    ...scan(0, 0),
    ...Buffer.alloc(Math.ceil(blocks / 8)),
  ];
  // The run's length follows its code: 0, then 14 bits for up to 16383 more than 16384 blocks.
  const runs = Math.ceil(blocks / 16_384);
  const empty = [...scan(1, 63), ...Buffer.alloc(Math.ceil((runs * 15) / 8))];
  const file = new Uint8Array(start.length + scans * empty.length + 2);
  file.set(start);
  for (let index = 0; index < scans; index += 1) file.set(empty, start.length + index * empty.length);
  file.set([0xff, 0xd9], file.length - 2);
  return file;
}
