/*
 * A fast deflate encoder for pixels. General encoders search for repeated strings, which paintings hardly have. This
 * one only counts how often each byte occurs and finds repeated pixels. Files are as small, in a third of the time.
 */

/** Rows that share a Huffman table. */
const rowsInBlock = 256;
/** 256 bytes, the end of a block, and 29 lengths of repeats. */
const symbolCount = 286;
const endOfBlock = 256;
const maxCodeLength = 15;
const maxRepeats = 64;

/** For each number of repeated pixels: the symbol of the length in bytes, and its extra bits. */
const repeats = Array.from({ length: maxRepeats + 1 }, (_, pixels) => {
  const rest = Math.max(0, pixels * 4 - 3);
  const extraBits = Math.max(0, Math.floor(Math.log2(rest || 1)) - 2);
  const symbol = 257 + extraBits * 4 + (rest >> extraBits);
  return { symbol, extraBits, extra: rest & ((1 << extraBits) - 1) };
});

/** The PNG filter of each row: differences from the row above. */
const fromAbove = 2;

/** Takes the rows in several parts, from the top. */
export class PixelPacker {
  readonly #width: number;
  readonly #out: BitWriter;
  readonly #block: Block;
  #missingRows: number;

  constructor(width: number, height: number) {
    this.#width = width;
    this.#missingRows = height;
    this.#out = new BitWriter(width * height * 4 + height * 8 + 4096);
    this.#out.write(0x0178, 16);
    this.#block = new Block(width);
  }

  add(words: Uint32Array): void {
    const block = this.#block;
    const rows = words.length / this.#width;
    for (let top = 0; top < rows; top += rowsInBlock) {
      const bottom = Math.min(rows, top + rowsInBlock);
      this.#missingRows -= bottom - top;
      block.start();
      for (let y = top; y < bottom; y += 1) block.addRow(words, y);
      const lengths = codeLengths(block.counts);
      writeHeader(this.#out, lengths, this.#missingRows === 0);
      this.#out.writeBlock(block, codesOf(lengths));
    }
    block.keepLastRow(words);
  }

  /** Leaves free bytes before and after the result. */
  finish(before: number, after: number): Uint8Array<ArrayBuffer> {
    return this.#out.finish(this.#block.checksum, before, after);
  }
}

/** Filtered rows, and how often each symbol occurs in them. */
class Block {
  counts = new Uint32Array(symbolCount);
  /** Each is a pixel, or a number of repeats: see `isRepeat`. */
  readonly tokens: Uint32Array;
  readonly isRepeat: Uint8Array;
  readonly rowEnds: number[] = [];
  readonly #width: number;
  /** The row above the first one. */
  readonly #above: Uint32Array;
  #count = 0;
  /** The two sums of the Adler-32 checksum. */
  #low = 1;
  #high = 0;

  constructor(width: number) {
    this.#width = width;
    this.#above = new Uint32Array(width);
    this.tokens = new Uint32Array(width * rowsInBlock);
    this.isRepeat = new Uint8Array(width * rowsInBlock);
  }

  get checksum(): number {
    return (this.#high * 65536 + this.#low) >>> 0;
  }

  start(): void {
    this.counts = new Uint32Array(symbolCount);
    this.counts[endOfBlock] = 1;
    this.rowEnds.length = 0;
    this.#count = 0;
  }

  addRow(words: Uint32Array, y: number): void {
    const { counts, tokens, isRepeat } = this;
    const width = this.#width;
    const above = y > 0 ? words.subarray((y - 1) * width, y * width) : this.#above;
    let low = this.#low + fromAbove;
    let high = this.#high + low;
    let last = 0;
    let run = 0;
    counts[fromAbove]! += 1;
    for (let x = 0, at = y * width; x < width; x += 1, at += 1) {
      const word = subtractBytes(words[at]!, above[x]!);
      const a = word & 255;
      const b = (word >>> 8) & 255;
      const c = (word >>> 16) & 255;
      const d = word >>> 24;
      high += 4 * (low + a) + 3 * b + 2 * c + d;
      low += a + b + c + d;
      if ((x & 1023) === 1023) high %= 65521;
      const isSame = x > 0 && word === last;
      if (run > 0 && (!isSame || run === maxRepeats)) {
        this.#addRepeat(run);
        run = 0;
      }
      if (isSame) {
        run += 1;
        continue;
      }
      last = word;
      tokens[this.#count] = word;
      isRepeat[this.#count] = 0;
      this.#count += 1;
      counts[a]! += 1;
      counts[b]! += 1;
      counts[c]! += 1;
      counts[d]! += 1;
    }
    if (run > 0) this.#addRepeat(run);
    this.rowEnds.push(this.#count);
    this.#low = low % 65521;
    this.#high = high % 65521;
  }

  keepLastRow(words: Uint32Array): void {
    this.#above.set(words.subarray(words.length - this.#width));
  }

  #addRepeat(pixels: number): void {
    this.counts[repeats[pixels]!.symbol]! += 1;
    this.tokens[this.#count] = pixels;
    this.isRepeat[this.#count] = 1;
    this.#count += 1;
  }
}

/** The reverse of `repeats`: the shortest length of each symbol. */
const lengthsOfRepeats = new Map(
  repeats
    .slice(1)
    .map(({ symbol, extraBits, extra }, i) => [symbol, { extraBits, bytes: (i + 1) * 4 - extra }]),
);

/** Decodes only what `PixelPacker` has written, but much faster than a general decoder. Undefined for anything else. */
export function unpackPixels(
  packed: Uint8Array,
  width: number,
  height: number,
): Uint32Array<ArrayBuffer> | undefined {
  if (packed[0] !== 0x78 || packed[1] !== 0x01) return undefined;
  const words = new Uint32Array(width * height);
  const reader = new BlockReader(packed, 1 + width * 4);
  let y = 0;
  while (!reader.isAtEnd) {
    const rowCount = reader.read();
    if (rowCount === undefined || y + rowCount > height) return undefined;
    for (let i = 0; i < rowCount; i += 1, y += 1) {
      const row = reader.rows.subarray(i * reader.rowSize, (i + 1) * reader.rowSize);
      if (row[0] !== fromAbove) return undefined;
      new Uint8Array(words.buffer, y * width * 4, width * 4).set(row.subarray(1));
    }
    addRowsAbove(words, width, Math.max(1, y - rowCount), y);
  }
  return y === height ? words : undefined;
}

function addRowsAbove(words: Uint32Array, width: number, top: number, bottom: number): void {
  for (let i = top * width; i < bottom * width; i += 1) words[i] = addBytes(words[i]!, words[i - width]!);
}

/** Most bytes have shorter codes, and a table of this size fits into the processor's cache. */
const quickBits = 12;

class BlockReader {
  isAtEnd = false;
  readonly rowSize: number;
  /** The filtered rows of a block: each has a filter byte, then differences. */
  readonly rows: Uint8Array;
  readonly #packed: Uint8Array;
  /** Indexed by the next bits. Contains the symbol above the length of its code. */
  readonly #symbols = new Uint16Array(1 << maxCodeLength);
  /**
   * Indexed by fewer bits. Contains up to three bytes, above their number, above the length of their codes; 0 if there
   * is no byte.
   */
  readonly #bytes = new Int32Array(1 << quickBits);
  /** In bits. */
  #at = 16;

  constructor(packed: Uint8Array, rowSize: number) {
    this.#packed = packed;
    this.rowSize = rowSize;
    this.rows = new Uint8Array(rowSize * rowsInBlock + 4);
  }

  /** Returns the number of rows, or undefined if `PixelPacker` didn't write the block. */
  read(): number | undefined {
    this.isAtEnd = this.#take(1) === 1;
    if (this.#take(2) !== 2 || this.#take(14) !== blockKind) return undefined;
    for (let i = 0; i < 19; i += 1) if (this.#take(3) !== (i < 3 ? 0 : 4)) return undefined;
    const lengths = Uint8Array.from({ length: symbolCount + 4 }, () => reverseBits(this.#take(4), 4));
    this.#fillTables(lengths.subarray(0, symbolCount));
    const { rows } = this;
    let end = 0;
    for (;;) {
      end = this.#readBytes(end);
      const entry = this.#symbols[this.#peek()]!;
      this.#at += entry & 15;
      const symbol = entry >> 4;
      if (symbol === endOfBlock) break;
      if (symbol < 256) {
        if (entry === 0 || end === rows.length) return undefined;
        rows[end] = symbol;
        end += 1;
        continue;
      }
      const { bytes, extraBits } = lengthsOfRepeats.get(symbol)!;
      // The last bit is the distance.
      const repeated = bytes + (this.#take(extraBits + 1) & ((1 << extraBits) - 1));
      if (end < 4) return undefined;
      const to = Math.min(end + repeated, rows.length);
      for (; end < to; end += 1) rows[end] = rows[end - 4]!;
    }
    if (this.#at > this.#packed.length * 8) throw new Error('The picture is not whole');
    const rowCount = end / this.rowSize;
    return Number.isInteger(rowCount) ? rowCount : undefined;
  }

  /** The next 15 bits. */
  #peek(): number {
    const packed = this.#packed;
    const at = this.#at >> 3;
    const bits = packed[at]! | (packed[at + 1]! << 8) | (packed[at + 2]! << 16);
    return (bits >> (this.#at & 7)) & ((1 << maxCodeLength) - 1);
  }

  #take(count: number): number {
    const value = this.#peek() & ((1 << count) - 1);
    this.#at += count;
    return value;
  }

  /** Reads as far as the quick table allows. This loop takes most of the time. */
  #readBytes(start: number): number {
    const { rows } = this;
    const packed = this.#packed;
    const table = this.#bytes;
    const last = rows.length - 4;
    let at = this.#at;
    let end = start;
    while (end <= last) {
      const byte = at >> 3;
      const bits = packed[byte]! | (packed[byte + 1]! << 8) | (packed[byte + 2]! << 16);
      const entry = table[(bits >> (at & 7)) & ((1 << quickBits) - 1)]!;
      if (entry === 0) break;
      rows[end] = entry >> 8;
      rows[end + 1] = entry >> 16;
      rows[end + 2] = entry >> 24;
      end += (entry >> 4) & 3;
      at += entry & 15;
    }
    this.#at = at;
    return end;
  }

  #fillTables(lengths: Uint8Array): void {
    const symbols = this.#symbols;
    symbols.fill(0);
    for (const [symbol, code] of codesOf(lengths).entries()) {
      const length = code >>> 16;
      if (length === 0) continue;
      for (let i = code & 0xffff; i < symbols.length; i += 1 << length) symbols[i] = (symbol << 4) | length;
    }
    for (let i = 0; i < this.#bytes.length; i += 1) {
      let [bytes, count, used] = [0, 0, 0];
      while (count < 3) {
        const next = symbols[i >> used]!;
        if (next === 0 || next >> 4 > 255 || used + (next & 15) > quickBits) break;
        bytes |= (next >> 4) << (count * 8);
        used += next & 15;
        count += 1;
      }
      this.#bytes[i] = (bytes << 8) | (count << 4) | used;
    }
  }
}

/** Adds each byte separately. */
function addBytes(a: number, b: number): number {
  return (((a & 0x7f7f7f7f) + (b & 0x7f7f7f7f)) ^ ((a ^ b) & 0x80808080)) >>> 0;
}

/** Subtracts each byte separately. */
function subtractBytes(a: number, b: number): number {
  return (((a | 0x80808080) - (b & 0x7f7f7f7f)) ^ ((a ^ ~b) & 0x80808080)) >>> 0;
}

/** Huffman coding: frequent symbols get fewer bits. */
function codeLengths(counts: Uint32Array): Uint8Array {
  const lengths = new Uint8Array(counts.length);
  const parents: number[] = [];
  const leaves = [...counts.keys()]
    .filter((symbol) => counts[symbol]! > 0)
    .toSorted((a, b) => counts[a]! - counts[b]!);
  // Leaves and inner nodes are both in ascending order, so the two lightest are always at the front of these lists.
  const weights = leaves.map((symbol) => counts[symbol]!);
  let [leaf, joint] = [0, leaves.length];
  const lightest = () => {
    const takesLeaf = leaf < leaves.length && (joint >= weights.length || weights[leaf]! <= weights[joint]!);
    return takesLeaf ? leaf++ : joint++;
  };
  while (weights.length < leaves.length * 2 - 1) {
    const [first, second] = [lightest(), lightest()];
    parents[first] = weights.length;
    parents[second] = weights.length;
    weights.push(weights[first]! + weights[second]!);
  }
  const depths = new Uint8Array(weights.length);
  for (let i = weights.length - 2; i >= 0; i -= 1) depths[i] = depths[parents[i]!]! + 1;
  for (const [i, symbol] of leaves.entries()) lengths[symbol] = depths[i]!;
  // Flatten the counts until no code is too long.
  return Math.max(...lengths) > maxCodeLength
    ? codeLengths(counts.map((count) => Math.ceil(count / 4)))
    : lengths;
}

/** The code of each symbol in the order of writing, with its length in the higher bits. */
function codesOf(lengths: Uint8Array): Uint32Array {
  const codes = new Uint32Array(lengths.length);
  let next = 0;
  for (let length = 1; length <= maxCodeLength; length += 1) {
    for (const [symbol, own] of lengths.entries()) {
      if (own !== length) continue;
      codes[symbol] = reverseBits(next, length) | (length << 16);
      next += 1;
    }
    next *= 2;
  }
  return codes;
}

function reverseBits(value: number, count: number): number {
  let reversed = 0;
  for (let bit = 0; bit < count; bit += 1) reversed |= ((value >> bit) & 1) << (count - 1 - bit);
  return reversed;
}

/** The header of a block: number of symbols, distances and code lengths. */
const blockKind = (symbolCount - 257) | (3 << 5) | (15 << 10);

function writeHeader(out: BitWriter, lengths: Uint8Array, isLast: boolean): void {
  out.write(Number(isLast) | (2 << 1), 3);
  out.write(blockKind, 14);
  // Each code length takes four bits. The first three symbols are for repeated lengths, which we don't use.
  for (let i = 0; i < 19; i += 1) out.write(i < 3 ? 0 : 4, 3);
  for (const length of [...lengths, 0, 0, 0, 1]) out.write(reverseBits(length, 4), 4);
}

/**
 * The buffer of the last picture, to be reused, since the first write to new memory is slow. The reference is weak
 * because it is as large as a layer.
 */
let spare: WeakRef<Uint16Array<ArrayBuffer>> | undefined;

class BitWriter {
  readonly #out: Uint16Array<ArrayBuffer>;
  #length = 0;
  #bits = 0;
  #count = 0;

  constructor(bytes: number) {
    const length = Math.ceil(bytes * 0.6);
    const last = spare?.deref();
    this.#out = last && last.length >= length ? last : new Uint16Array(length);
    spare = undefined;
  }

  /** Up to 16 bits. */
  write(value: number, count: number): void {
    this.#bits |= value << this.#count;
    this.#count += count;
    if (this.#count < 16) return;
    this.#out[this.#length] = this.#bits;
    this.#length += 1;
    this.#bits >>>= 16;
    this.#count -= 16;
  }

  writeBlock({ tokens, isRepeat, rowEnds }: Block, codes: Uint32Array): void {
    let at = 0;
    for (const end of rowEnds) {
      this.#writeCode(codes[fromAbove]!);
      while (at < end) {
        at = this.#writePixels(tokens, isRepeat, at, end, codes);
        if (at === end) break;
        const { symbol, extraBits, extra } = repeats[tokens[at]!]!;
        this.#writeCode(codes[symbol]!);
        // The last bit is the distance, which is always one pixel.
        this.write(extra, extraBits + 1);
        at += 1;
      }
    }
    this.#writeCode(codes[endOfBlock]!);
  }

  /** Writes up to the next repeat. This loop takes most of the time, so it avoids repeated lookups. */
  #writePixels(
    tokens: Uint32Array,
    isRepeat: Uint8Array,
    start: number,
    end: number,
    codes: Uint32Array,
  ): number {
    const out = this.#out;
    let length = this.#length;
    let bits = this.#bits;
    let count = this.#count;
    let at = start;
    for (; at < end && isRepeat[at] === 0; at += 1) {
      const token = tokens[at]!;
      for (let shift = 0; shift < 32; shift += 8) {
        const code = codes[(token >>> shift) & 255]!;
        bits |= (code & 0xffff) << count;
        count += code >>> 16;
        if (count >= 16) {
          out[length] = bits;
          length += 1;
          bits >>>= 16;
          count -= 16;
        }
      }
    }
    this.#length = length;
    this.#bits = bits;
    this.#count = count;
    return at;
  }

  #writeCode(code: number): void {
    this.write(code & 0xffff, code >>> 16);
  }

  finish(checksum: number, before: number, after: number): Uint8Array<ArrayBuffer> {
    const end = this.#length * 2 + Math.ceil(this.#count / 8);
    this.write(0, 16 - this.#count);
    const bytes = new Uint8Array(before + end + 4 + after);
    bytes.set(new Uint8Array(this.#out.buffer, 0, end), before);
    new DataView(bytes.buffer).setUint32(before + end, checksum);
    spare = new WeakRef(this.#out);
    return bytes;
  }
}
