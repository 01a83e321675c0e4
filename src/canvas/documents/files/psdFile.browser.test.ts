/*
 * Writes small PSD files with ag-psd, imports them with importPsd in a real browser and compares
 * the composited canvas with expected colours. The helpers build layers on a document of 40x20
 * pixels that is split into a left and a right half, so a look can be checked with two sample
 * points. importLayers takes a layer list through the file and the import to a canvas id, and
 * coloursOf goes from that id to the two colours. Storage is cleared before each test, since the
 * tests share one path for the given file.
 */
import { writePsdUint8Array, type BezierPath, type Layer, type Psd } from 'ag-psd';
import { unzlibSync } from 'fflate';
import { beforeEach, expect, test } from 'vitest';
import { folders, joinPath, writeFile } from '../../../core/files.ts';
import { readPng } from '../../../core/pixels/png.ts';
import { loadCanvasLayers } from '../../layers/layerStore.ts';
import { CanvasStorage } from '../canvasList.ts';
import { CanvasCompositeService } from '../picture/composite.ts';
import { clearDevice } from '../testCanvas.ts';
import { importPsd } from './psdFile.ts';

beforeEach(clearDevice);

/**
 * The helpers below repeat these numbers: paint and box are 20 high, and coloursOf counts 40
 * pixels per row. Change them together.
 */
const size = { width: 40, height: 20 };
const [red, green, blue, grey, white] = [
  [255, 0, 0],
  [0, 255, 0],
  [0, 0, 255],
  [128, 128, 128],
  [255, 255, 255],
];
/**
 * Blue at half opacity over red: 255 * 0.5 = 127.5 for both channels, which ends as 127 and 128.
 * Green stays at 0, so any green that shines through from a lower layer of the group would be
 * noticed.
 */
const purple = [127, 0, 128];
const black = [0, 0, 0];

async function importLayers(children: readonly Layer[], more: Partial<Psd> = {}): Promise<string> {
  const path = joinPath(folders.temporary, 'given/a.psd');
  // The children come last, so `more` can change the document's size or depth but not its layers.
  const bytes = writePsdUint8Array({ ...size, ...more, children: [...children] });
  await writeFile(path, bytes as Uint8Array<ArrayBuffer>);
  return importPsd(path, 'a');
}

/** The colours in the middle of the left and the right half. */
async function coloursOf(id: string): Promise<number[][]> {
  const canvas = (await CanvasStorage.findCanvasById(id))!;
  const { data } = readPng((await CanvasCompositeService.compositeToPngBytes(canvas))!)!;
  // Row 10, columns 10 and 30. The first sample starts at byte (10 * 40 + 10) * 4 = 1640 and the
  // second at 1720. Three values are taken, without alpha.
  return [10, 30].map((x) => Array.from(data.slice((10 * 40 + x) * 4, (10 * 40 + x) * 4 + 3)));
}

/**
 * Columns from the first number up to, but not including, the second.
 */
const left = [0, 20] as const;
const right = [20, 40] as const;
const whole = [0, 40] as const;

/**
 * `more` is spread last, so it can add masks, modes and paths, or replace the place and the
 * pixels.
 */
function paint(color: number[] = [], [from, to]: readonly [number, number] = whole, more: Layer = {}): Layer {
  // Repeats the colour and an alpha of 255 for each pixel. For the left half, these are 20 * 20 *
  // 4 = 1600 bytes.
  const data = new Uint8ClampedArray((to - from) * 20 * 4).map((_, i) => [...color, 255][i % 4]!);
  return { left: from, top: 0, imageData: { width: to - from, height: 20, data }, ...more };
}

function box([from, to]: readonly [number, number], more: Partial<BezierPath> = {}): BezierPath {
  const corners = [
    [from, 0],
    [to, 0],
    [to, 20],
    [from, 20],
  ];
  // A knot has six numbers: a handle, the point itself and another handle, as x and y. With both
  // handles on the corner, the edges are straight.
  const knots = corners.map((corner) => ({ linked: true, points: [...corner, ...corner, ...corner] }));
  return { open: false, fillRule: 'even-odd', operation: 'combine', knots, ...more };
}

const filled = { type: 'color', color: { r: 255, g: 0, b: 0 } } as const;
/**
 * Lies outside the path and is 12 pixels wide, so around the left box it covers columns 20 to 31.
 * That includes the right sample at column 30.
 */
const outline = {
  fillEnabled: true,
  strokeEnabled: true,
  lineAlignment: 'outside',
  lineWidth: { units: 'Pixels', value: 12 },
  content: { type: 'color', color: { r: 0, g: 0, b: 255 } },
} as const;
const rect = { left: 0, top: 0, right: 20, bottom: 20 };
/**
 * White on 20 of the 40 columns. This is why the row with the extreme feather expects about half
 * cover on both sides, 127 and 128.
 */
const softMask = { ...rect, userMaskFeather: 10, imageData: paint(white, left).imageData! };
const half = { opacity: 0.5 };
const clipping = true;

// Each row has a name, the layers with the lowest first, and the colours expected in the left and
// the right half. White stands for bare paper. Where a layer is clipped, its base is the nearest
// unclipped one before it in the same list, so the order within a row matters.
test.each<[string, Layer[], (number[] | undefined)[]]>([
  ['a shape fills its path', [{ vectorFill: filled, vectorMask: { paths: [box(left)] } }], [red, white]],
  [
    'a shape with a hole',
    [{ vectorFill: filled, vectorMask: { paths: [box(whole), box(left, { operation: 'subtract' })] } }],
    [white, red],
  ],
  [
    'a shape with an outline',
    [{ vectorFill: filled, vectorMask: { paths: [box(left)] }, vectorStroke: outline }],
    [red, blue],
  ],
  [
    'a mask with soft edges',
    [paint(black, whole, { mask: softMask })],
    [
      [46, 46, 46],
      [216, 216, 216],
    ],
  ],
  [
    'a mask that is blurred more than any program allows',
    [paint(black, whole, { mask: { ...softMask, userMaskFeather: 1e9 } })],
    [
      [127, 127, 127],
      [128, 128, 128],
    ],
  ],
  [
    'an artboard has a background and cuts off its layers',
    [{ artboard: { rect, backgroundType: 4, color: filled.color }, children: [paint(blue, right)] }],
    [red, white],
  ],
  ['paint is cut to its path', [paint(red, whole, { vectorMask: { paths: [box(right)] } })], [white, red]],
  [
    'paint is cut to its first path, whatever the area around it begins with',
    [paint(red, whole, { vectorMask: { fillStartsWithAllPixels: true, paths: [box(right)] } })],
    [white, red],
  ],
  [
    'a cut-out leaves the rest',
    [
      paint(red, whole, {
        vectorMask: { fillStartsWithAllPixels: true, paths: [box(right, { operation: 'subtract' })] },
      }),
    ],
    [red, white],
  ],
  [
    'a thin vector mask beside a painted one, with a picture of both',
    [
      paint(black, whole, {
        vectorMask: { paths: [box(right)] },
        mask: {
          ...rect,
          fromVectorData: true,
          vectorMaskDensity: 0.2,
          imageData: paint(black, left).imageData!,
        },
        realMask: { ...rect, imageData: paint(white, left).imageData! },
      }),
    ],
    [[51, 51, 51], white],
  ],
  [
    'what is clipped to a layer without taking over its mode',
    [
      paint(blue),
      paint(green, left, { blendMode: 'screen', blendClippendElements: false }),
      paint(red, whole, { clipping }),
    ],
    [red, blue],
  ],
  [
    'a clipped group stays inside its base',
    [paint(red, left), { clipping, children: [paint(green), paint(blue)] }],
    [blue, white],
  ],
  [
    'what is clipped inside a clipped group stays inside both',
    [paint(red), { clipping, children: [paint(green, left), paint(blue, whole, { clipping })] }],
    [blue, red],
  ],
  [
    'a layer clipped to a group shows on all of its layers',
    [{ children: [paint(red, left), paint(green, right)] }, paint(blue, [5, 35], { clipping })],
    [blue, blue],
  ],
  [
    'a layer clipped to a group with hidden layers',
    [
      { children: [paint(red, left), paint(green, right, { hidden: true })] },
      paint(blue, whole, { clipping }),
    ],
    [blue, white],
  ],
  [
    'a multiplied group',
    [paint(red), { blendMode: 'multiply', children: [paint(green, left), paint(blue, right)] }],
    [black, black],
  ],
  [
    'a mode applies only inside a normal group',
    [paint(red), { blendMode: 'normal', children: [paint(green, left, { blendMode: 'multiply' })] }],
    [green, red],
  ],
  [
    'a group with a clipped layer shines through once',
    [paint(red), { ...half, children: [paint(green, left), paint(blue, whole, { clipping })] }],
    [purple, red],
  ],
  [
    'a fill fades the colours of some modes before these are blended',
    [
      paint(red, whole, { hidden: true }),
      paint(grey),
      paint(grey, left, { blendMode: 'color dodge', fillOpacity: 0.5 }),
    ],
    [[171, 171, 171], grey!],
  ],
  [
    'a glow at half fill beside the paint',
    [
      paint(grey, left),
      paint(grey, whole, { clipping }),
      paint(green, right, { blendMode: 'linear dodge', fillOpacity: 0.5 }),
    ],
    [grey, [127, 255, 127]],
  ],
  [
    'a fill fades no colours at the bottom of a group, which has nothing to blend with',
    [{ blendMode: 'normal', children: [paint(red, left, { blendMode: 'color dodge', fillOpacity: 0.5 })] }],
    [[255, 127, 127], white],
  ],
  [
    'the colour of a shape with pixels shows through its thin edges',
    [
      paint(red, left, {
        vectorFill: filled,
        vectorMask: { paths: [box(left)] },
        mask: { ...rect, fromVectorData: true, vectorMaskDensity: 0.8 },
      }),
    ],
    [red!, [255, 204, 204]],
  ],
  ['a light mode on a transparent document', [paint(grey, left, { blendMode: 'screen' })], [grey, white]],
])('PSD files keep their look: %s', async (_, layers, colours) => {
  // The comparison is exact, so rounding counts. For the colour dodge, grey 128 at half fill fades
  // to 64, and 128 * 255 / (255 - 64) gives 171. At the bottom of a group the fill acts as opacity
  // instead, so red over white becomes 255, 127, 127. A vector mask with a density of 0.8 still
  // lets 0.2 of the paint through outside its path: 255 * 0.8 = 204 remains of the white.
  expect(await coloursOf(await importLayers(layers))).toEqual(colours);
});

// Colours at this depth are linear light. 172 / 255 is 0.675, which the sRGB curve turns into
// 0.840, or 214.
test('a shape in a file with 32 bits per channel has the colour that it shows there', async () => {
  const vectorFill = { type: 'color', color: { r: 172, g: 0, b: 0 } } as const;
  const shape = { vectorFill, vectorMask: { paths: [box(left)] } };
  expect(await coloursOf(await importLayers([shape], { bitsPerChannel: 32 }))).toEqual([[214, 0, 0], white]);
});

test('the lowest layer of a PSD file can be erased, and lies on paper', async () => {
  // LayerTree copies transparencyProtected to isAlphaLocked, so the lock has to be taken off the
  // lowest layer before it is stored.
  const id = await importLayers([paint(red, whole, { transparencyProtected: true }), paint(blue, left)]);
  const { layers, background } = (await loadCanvasLayers(id))!;
  expect([layers[0]!.isAlphaLocked, background!.isHidden]).toEqual([false, false]);
});

test('colours of a PSD file are converted from its profile', async () => {
  // Lets the browser supply a real profile: a PNG file of a canvas in Display P3 has one inside.
  const context = new OffscreenCanvas(1, 1).getContext('2d', { colorSpace: 'display-p3' })!;
  const png = new Uint8Array(await (await context.canvas.convertToBlob()).arrayBuffer());
  // This decoding gives one character per byte, so a position in the text is also a position in
  // the file.
  const at = new TextDecoder('latin1').decode(png).indexOf('iCCP');
  // In a PNG file, the length of a chunk is in the four bytes before its name, and its content
  // follows the name.
  const length = new DataView(png.buffer).getUint32(at - 4);
  const content = png.subarray(at + 4, at + 4 + length);
  // The content begins with a name that ends in a zero byte, then one byte for the compression
  // method. The packed profile starts after these two.
  const iccProfile = unzlibSync(content.subarray(content.indexOf(0) + 2));
  const [colour] = await coloursOf(
    await importLayers([paint([234, 51, 35])], { imageResources: { iccProfile } }),
  );
  // Sharp red in sRGB is about 234, 51, 35 in Display P3. Unconverted, it would give 23, 5, 4
  // here. Rounding to tens lets green and blue be off by up to 4, but 26 needs a red of 255.
  expect(colour!.map((part) => Math.round(part / 10))).toEqual([26, 0, 0]);
});
