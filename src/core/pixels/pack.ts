/*
 * Packs pixels for PNG files, in the form that every unpacker knows (deflate). General packers look for repeated
 * texts, of which paint has none. This one knows two things: how often each byte comes, and pixels that repeat the
 * one before. The files are as small, in a third of the time.
 */

/** Rows that share one table of codes. */
const rowsInBlock = 256;
/** Symbols: the 256 bytes, the end of a block, and 29 for lengths of what repeats. */
const symbolCount = 286;
const endOfBlock = 256;
const longestCode = 15;
const mostRepeated = 64;

/** For 1 to 64 repeated pixels: the symbol for that many bytes, with the bits that follow it. */
const repeats = Array.from({ length: mostRepeated + 1 }, (_, pixels) => {
  const rest = Math.max(0, pixels * 4 - 3);
  const extraBits = Math.max(0, Math.floor(Math.log2(rest || 1)) - 2);
  const symbol = 257 + extraBits * 4 + (rest >> extraBits);
  return { symbol, extraBits, extra: rest & ((1 << extraBits) - 1) };
});

/** The filter of PNG that stands at the start of each row: what follows are differences from the row above. */
const fromAbove = 2;

export function packPixels(words: Uint32Array, width: number, height: number): Uint8Array<ArrayBuffer> {
  const out = new BitWriter(width * height * 4 + height * 8 + 4096);
  out.write(0x0178, 16);
  /** Pixels that are written out, or below `mostRepeated` how often the last one repeats, as `isRepeat` tells. */
  const tokens = new Uint32Array(width * rowsInBlock);
  const isRepeat = new Uint8Array(width * rowsInBlock);
  const rowEnds: number[] = [];
  let [low, high] = [1, 0];
  for (let top = 0; top < height; top += rowsInBlock) {
    const bottom = Math.min(height, top + rowsInBlock);
    const counts = new Uint32Array(symbolCount);
    let count = 0;
    rowEnds.length = 0;
    for (let y = top; y < bottom; y += 1) {
      const row = y * width;
      let last = 0;
      let run = 0;
      counts[fromAbove]! += 1;
      low += fromAbove;
      high += low;
      for (let x = 0; x < width; x += 1) {
        const word = y > 0 ? subtractBytes(words[row + x]!, words[row + x - width]!) : words[row + x]!;
        const [a, b, c, d] = [word & 255, (word >>> 8) & 255, (word >>> 16) & 255, word >>> 24];
        high += 4 * (low + a) + 3 * b + 2 * c + d;
        low += a + b + c + d;
        if ((x & 1023) === 1023) {
          low %= 65521;
          high %= 65521;
        }
        const isSame = x > 0 && word === last;
        if (run > 0 && (!isSame || run === mostRepeated)) {
          counts[repeats[run]!.symbol]! += 1;
          tokens[count] = run;
          isRepeat[count] = 1;
          count += 1;
          run = 0;
        }
        if (isSame) {
          run += 1;
          continue;
        }
        last = word;
        tokens[count] = word;
        isRepeat[count] = 0;
        count += 1;
        counts[a]! += 1;
        counts[b]! += 1;
        counts[c]! += 1;
        counts[d]! += 1;
      }
      if (run > 0) {
        counts[repeats[run]!.symbol]! += 1;
        tokens[count] = run;
        isRepeat[count] = 1;
        count += 1;
      }
      low %= 65521;
      high %= 65521;
      rowEnds.push(count);
    }
    counts[endOfBlock] = 1;
    const lengths = codeLengths(counts);
    writeHeader(out, lengths, bottom === height);
    const codes = codesOf(lengths);
    let at = 0;
    for (const end of rowEnds) {
      out.writeCode(codes[fromAbove]!);
      for (; at < end; at += 1) {
        const token = tokens[at]!;
        if (isRepeat[at] === 0) {
          out.writeCode(codes[token & 255]!);
          out.writeCode(codes[(token >>> 8) & 255]!);
          out.writeCode(codes[(token >>> 16) & 255]!);
          out.writeCode(codes[token >>> 24]!);
        } else {
          const { symbol, extraBits, extra } = repeats[token]!;
          out.writeCode(codes[symbol]!);
          // The one bit after it stands for the only distance there is: one pixel.
          out.write(extra, extraBits + 1);
        }
      }
    }
    out.writeCode(codes[endOfBlock]!);
  }
  return out.finish(((high % 65521) * 65536 + (low % 65521)) >>> 0);
}

/** Byte by byte, without borrowing from each other. */
function subtractBytes(a: number, b: number): number {
  return (((a | 0x80808080) - (b & 0x7f7f7f7f)) ^ ((a ^ ~b) & 0x80808080)) >>> 0;
}

/** How many bits each symbol gets, so that frequent ones are short (Huffman). */
function codeLengths(counts: Uint32Array): Uint8Array {
  const lengths = new Uint8Array(counts.length);
  const parents: number[] = [];
  const leaves = [...counts.keys()]
    .filter((symbol) => counts[symbol]! > 0)
    .toSorted((a, b) => counts[a]! - counts[b]!);
  // Leaves and joints, each in rising order: the two lightest are always at the front of one or the other.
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
  // Evened out, rare symbols get shorter codes.
  return Math.max(...lengths) > longestCode
    ? codeLengths(counts.map((count) => Math.ceil(count / 4)))
    : lengths;
}

/** The bits of each symbol in the order in which they are written, with their number above them. */
function codesOf(lengths: Uint8Array): Uint32Array {
  const codes = new Uint32Array(lengths.length);
  let next = 0;
  for (let length = 1; length <= longestCode; length += 1) {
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

function writeHeader(out: BitWriter, lengths: Uint8Array, isLast: boolean): void {
  out.write(Number(isLast) | (2 << 1), 3);
  // All symbols, four distances, and all lengths of codes.
  out.write((symbolCount - 257) | (3 << 5) | (15 << 10), 14);
  // Lengths are written with four bits each. Three symbols for repeated lengths come first, and aren't used.
  for (let i = 0; i < 19; i += 1) out.write(i < 3 ? 0 : 4, 3);
  for (const length of [...lengths, 0, 0, 0, 1]) out.write(reverseBits(length, 4), 4);
}

class BitWriter {
  readonly #out: Uint16Array<ArrayBuffer>;
  #length = 0;
  #bits = 0;
  #count = 0;

  constructor(bytes: number) {
    this.#out = new Uint16Array(Math.ceil(bytes * 0.6));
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

  writeCode(code: number): void {
    this.write(code & 0xffff, code >>> 16);
  }

  finish(checksum: number): Uint8Array<ArrayBuffer> {
    const end = this.#length * 2 + Math.ceil(this.#count / 8);
    this.write(0, 16 - this.#count);
    const bytes = new Uint8Array(end + 4);
    bytes.set(new Uint8Array(this.#out.buffer, 0, end));
    new DataView(bytes.buffer).setUint32(end, checksum);
    return bytes;
  }
}
