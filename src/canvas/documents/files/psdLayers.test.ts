/*
 * Writes PSD files with ag-psd, often damages a few bytes, and checks what readPsdLayers makes of
 * them without a browser. One part counts the effects that can't be imported, another checks that
 * a broken block costs no more than itself, and the rest covers locks, areas, flat files and
 * refusals. Damaged places are found by searching for a mark in the bytes and stepping back over
 * fields of known length, so these tests depend on the layout of layer records.
 */
import { readPsd, writePsdUint8Array, type Layer, type Psd } from 'ag-psd';
import { expect, test } from 'vitest';
import { readPsdLayers } from './psdLayers.ts';

const pixels = (width: number, height: number) => ({
  width,
  height,
  data: new Uint8ClampedArray(width * height * 4).fill(255),
});
const paint: Layer = { left: 0, top: 0, imageData: pixels(2, 2) };
const above: Layer = { ...paint, blendMode: 'multiply' };
/**
 * Paint covers columns 0 and 1, this covers 2 and 3. They touch but share no pixel, so its mode
 * has nothing to work on inside a group.
 */
const beside: Layer = { ...above, left: 2 };
const glow = {
  enabled: true,
  opacity: 1,
  color: { r: 0, g: 0, b: 0 },
  size: { units: 'Pixels', value: 9 },
} as const;
const outlined: Layer = {
  ...paint,
  vectorFill: { type: 'color', color: { r: 0, g: 0, b: 0 } },
  vectorStroke: { strokeEnabled: true },
};
const mask = { left: 0, top: 0, right: 2, bottom: 2, defaultColor: 0, imageData: pixels(2, 2) };

// The number is how many effects a single top layer or group must count. The pairs differ in one
// detail: `above` multiplies only where the group has paint, so keeping the mode inside a normal
// group changes nothing, while `beside` would start to multiply with the picture below the group.
test.each<[string, Layer, number]>([
  ['plain paint', paint, 0],
  ['an adjustment layer', { adjustment: { type: 'invert' } }, 1],
  ['a hidden adjustment layer', { adjustment: { type: 'invert' }, hidden: true }, 0],
  ['a glow in a group', { children: [{ ...paint, effects: { outerGlow: glow } }] }, 1],
  ['a glow that is switched off', { ...paint, effects: { outerGlow: { ...glow, enabled: false } } }, 0],
  ['text without stored pixels', { text: { text: '你好' } }, 1],
  ['an outline below clipped paint', { children: [outlined, { ...paint, clipping: true }] }, 1],
  ['an outline', outlined, 0],
  ['a mode that we lack', { ...paint, blendMode: 'hard mix' }, 1],
  ['a mask that may be soft', { ...paint, mask: { ...mask, fromVectorData: true, userMaskFeather: 3 } }, 1],
  ['a thin group of layers that overlap', { opacity: 0.5, children: [paint, paint] }, 1],
  ['a thin group of separate layers', { opacity: 0.5, children: [paint, { ...paint, left: 2 }] }, 0],
  ['a normal group that keeps a mode to itself', { blendMode: 'normal', children: [paint, beside] }, 1],
  ['a normal group where this makes no difference', { blendMode: 'normal', children: [paint, above] }, 0],
  ['a group that lets modes through', { children: [paint, beside] }, 0],
])("effects that can't be imported are counted: %s", (_, layer, count) => {
  const file = writePsdUint8Array({ width: 4, height: 4, children: [{ name: 'one', ...layer }] });
  const { layers, effectCount } = readPsdLayers(file);
  // Overlaps in groups are found only while the pictures are unpacked, from the bottom up. Without
  // this loop, the thin group of overlapping layers would count 0.
  for (const { pixels } of layers) pixels();
  expect(effectCount()).toBe(count);
});

const levels = {
  shadowInput: 9,
  highlightInput: 255,
  shadowOutput: 0,
  highlightOutput: 255,
  midtoneInput: 1,
};

// The mark is a text inside the block that gets damaged. A broken adjustment leaves only the
// shape, since adjustments make no layer. Broken styles and texts leave their paint too, so two
// layers remain.
test.each<[string, Layer, mark: string, layerCount: number]>([
  ['adjustment', { adjustment: { type: 'levels', channels: [levels] } }, 'Lvls', 1],
  ['style', { ...paint, effects: { outerGlow: glow } }, 'SftW', 2],
  ['text', { ...paint, text: { text: '你好' } }, 'warpStyle', 2],
])('one unreadable %s costs only itself', (_, layer, mark, layerCount) => {
  const shape = { vectorFill: { type: 'color', color: { r: 0, g: 0, b: 0 } } } as const;
  const file = writePsdUint8Array({ width: 4, height: 4, children: [layer, shape] });
  // Works on a copy, since reading may overwrite the keys of unreadable blocks in the bytes that
  // it is given.
  expect(readPsdLayers(file.slice()).layers).toHaveLength(layerCount);
  file[new TextDecoder('latin1').decode(file).indexOf(mark)] = 0;
  // Makes sure that the damage really stops the library. Otherwise the test would pass without the
  // repair being used.
  expect(() => readPsd(file.slice())).toThrow();
  const { layers, effectCount } = readPsdLayers(file);
  expect([layers.length, layers.at(-1)!.area !== undefined, effectCount()]).toEqual([layerCount, true, 1]);
});

test('an additional channel changes nothing', () => {
  // The transparent pixel makes the library write a fourth channel. Opaque paint has three.
  const data = Uint8ClampedArray.of(10, 20, 30, 0, 40, 50, 60, 255);
  const layer: Layer = { left: 0, top: 0, imageData: { width: 2, height: 1, data } };
  const file = writePsdUint8Array({ width: 2, height: 1, children: [layer] });
  // Four channels of six bytes each come before this mark. The first is for transparency.
  const at = new TextDecoder('latin1').decode(file).indexOf('8BIMnorm') - 4 * 6;
  // Turns the number of the transparency channel, -1, into 3, which is one more than the last
  // colour of RGB.
  file.set([0, 3], at);
  // Leaves out one value here and three below, which is the whole first pixel. The second must
  // keep its colours and be opaque.
  const [, ...opaque] = [...readPsdLayers(file).layers[0]!.pixels()!.data];
  expect(opaque.slice(3)).toEqual([40, 50, 60, 255]);
});

test('shapes without stored pixels take only their own space', () => {
  const knots = [10, 30].map((x) => ({ linked: true, points: [x, 20, x, 20, x, 20] }));
  const paths = [{ open: false, fillRule: 'non-zero', operation: 'combine', knots }] as const;
  const shape: Layer = { vectorFill: outlined.vectorFill!, vectorMask: { paths: [...paths] } };
  const file = writePsdUint8Array({ width: 400, height: 400, children: [shape] });
  // The path is 20 wide, from 10 to 30, so this leaves some room for a margin but not for the
  // document's 400.
  expect(readPsdLayers(file).layers[0]!.area!.width).toBeLessThan(30);
});

test.each(['composite', 'all'] as const)('a layer locked by "%s" stays locked', (kind) => {
  const children = [{ ...paint, protected: { [kind]: true } }];
  const file = writePsdUint8Array({ width: 4, height: 4, children });
  expect(readPsdLayers(file).layers[0]!.look.isLocked).toBe(true);
});

/** Without layers. The library always writes some, so this takes them out. */
function flatFile(more: Partial<Psd>, isLarge: boolean): Uint8Array {
  const noise = { width: 40, height: 40, data: new Uint8ClampedArray(6400).map((_, i) => (i * i) % 251) };
  const file = writePsdUint8Array({ width: 40, height: 40, imageData: noise, ...more }, { psb: isLarge });
  const view = new DataView(file.buffer, file.byteOffset);
  const headerEnd = 26;
  // Three sections with their lengths: colours, resources, layers.
  let end = headerEnd;
  // Each section is skipped by its length field and its content. In large files the third length
  // has eight bytes, and the lower four are read, which is enough for this size.
  for (const place of isLarge ? [0, 0, 4] : [0, 0, 0]) end += place + 4 + view.getUint32(end + place);
  // Three lengths of zero: 4 + 4 + 4 bytes, or 4 + 4 + 8 in large files.
  const sections = new Uint8Array(isLarge ? 16 : 12);
  return new Uint8Array([...file.subarray(0, headerEnd), ...sections, ...file.subarray(end)]);
}

test.each<[string, Partial<Psd>, boolean]>([
  ['small', {}, false],
  ['large', {}, true],
  ['with 16 bits', { bitsPerChannel: 16 }, false],
])('a flat file is read only if it is whole: %s', (_, more, isLarge) => {
  const file = flatFile(more, isLarge);
  expect(readPsdLayers(file).layers[0]!.pixels()).toMatchObject({ width: 40, height: 40 });
  // One missing byte is enough. The library alone would fill it up.
  expect(() => readPsdLayers(file.slice(0, -1))).toThrow('not whole');
});

test.each([
  ['kind of channel', 9, undefined],
  ['compression', undefined, 9],
])('a file with an unknown %s is refused', (_, id, compression) => {
  // Has to be this large: one channel is 1600 bytes unpacked and far fewer packed. Unknown
  // compression is taken for none, and checkChannels notices it only because the data is too short
  // for that.
  const plain = { ...paint, imageData: pixels(40, 40) };
  const file = writePsdUint8Array({ width: 40, height: 40, children: [plain] });
  const text = new TextDecoder('latin1').decode(file);
  const [first] = readPsd(file, { useRawData: true }).children![0]!.rawData!.channels;
  // Three channels of six bytes each come before this mark.
  if (id) file[text.indexOf('8BIMnorm') - 3 * 6 + 1] = id;
  // The compression is stored in the two bytes before the data, and this is the lower one. The
  // position fits because the raw data is a view of the same buffer, in which the file starts at
  // 0.
  if (compression) file[first!.data!.byteOffset - 1] = compression;
  expect(() => readPsdLayers(file)).toThrow('Unknown kind of channels');
});

test('a small file with a huge layer is refused', () => {
  const file = writePsdUint8Array({ width: 4, height: 4, children: [paint] });
  // The layer's lower and right edge come before its three channels.
  const at = new TextDecoder('latin1').decode(file).indexOf('8BIMnorm') - 3 * 6 - 2 - 8;
  const view = new DataView(file.buffer, file.byteOffset);
  // With its left and top at 0, the layer now claims 900 million pixels, against a limit of 8192 *
  // 8192, about 67 million. It must be refused by these numbers, before space for them is taken.
  for (const edge of [at, at + 4]) view.setInt32(edge, 30_000);
  expect(() => readPsdLayers(file)).toThrow('30000x30000');
});
