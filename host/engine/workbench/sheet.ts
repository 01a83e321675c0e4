import { builtInGroups } from '../../../src/brush/store/builtIn.ts';
import { readStrokeSettings } from '../brush/settings.ts';
import { samplePoints } from '../brush/sample.ts';
import { Stroke, type PenPoint } from '../brush/stroke.ts';
import { loadBrushImages } from '../brushImages.ts';
import type { Pixels } from '../../../src/core/pixels/geometry.ts';

/*
 * Shows every brush, mode and setting, for visual checks. `#NAME` shows only the parts whose title contains NAME.
 */

type Properties = Readonly<Record<string, unknown>>;
type Color = readonly [number, number, number];

interface Sample {
  readonly name: string;
  readonly brush: Properties;
  readonly color?: Color;
  readonly strokes?: readonly (readonly PenPoint[])[];
  /** Of each stroke, relative to the brush's own size. */
  readonly sizes?: readonly number[];
  /** Draws bars of colour below the stroke. */
  readonly hasBars?: boolean;
}

const [width, height] = [300, 110];
const ink: Color = [30, 28, 38];
const blue: Color = [36, 96, 180];
const wave = samplePoints(width, height, 26);

/** A finger draws at full pressure, and faster. */
const finger = wave.map((point) => ({ ...point, pressure: 1, time: point.time / 2 }));

/** Hatches an area with a tilted pen. */
function hatching(left: number, right: number, tilt: number): PenPoint[] {
  return Array.from({ length: 240 }, (_, index) => {
    const part = index / 239;
    const swing = Math.abs(((part * 24) % 2) - 1);
    const x = left + (right - left - 24) * part + 24 * swing;
    return {
      x,
      y: 92 - 74 * swing,
      pressure: 0.25 + 0.5 * part,
      tilt,
      azimuth: 0.8,
      twist: 0,
      time: index * 8,
    };
  });
}

/** 永, which contains all basic strokes: positions in a square of 100, with pressures. */
const eternity = [
  [46, 2, 0.3, 56, 12, 0.8],
  [26, 26, 0.5, 52, 24, 0.6, 50, 30, 0.7, 50, 88, 0.7, 38, 78, 0.2],
  [8, 46, 0.5, 34, 42, 0.5, 24, 62, 0.4, 6, 80, 0.1],
  [86, 30, 0.5, 56, 50, 0.2],
  [52, 44, 0.3, 70, 66, 0.6, 96, 86, 0.9, 102, 84, 0.1],
];

const write = (left: number, top: number, scale: number) =>
  eternity.map((numbers) =>
    Array.from({ length: numbers.length / 3 }, (_, index): PenPoint => {
      const [x, y, pressure] = numbers.slice(index * 3, index * 3 + 3) as [number, number, number];
      const place = { x: left + x * scale, y: top + y * scale };
      return { ...place, pressure, tilt: 0, azimuth: 0, twist: 0, time: index * 70 };
    }),
  );

/** Taps with increasing pressure, by a hand that trembles a little. */
const taps = [0.1, 0.3, 0.5, 0.75, 1].map((pressure, tap) =>
  Array.from({ length: 6 }, (_, index): PenPoint => {
    const place = { x: 190 + tap * 22 + index / 4, y: 90 };
    return { ...place, pressure, tilt: 0, azimuth: 0, twist: 0, time: index * 8 };
  }),
);

const half = (points: readonly PenPoint[], start: number) =>
  points.map((point) => ({ ...point, x: start + point.x / 2 }));
const pen = { currentSize: 22, step: 0.05, ctrPressFlow: 0, image: 'blur_100.png' };
const flat = { ...pen, image: 'head_01.png', currentSize: 40, ctrPressSize: 0 };

const blends = {
  正常: 0,
  溶解: 30,
  背后: 31,
  清除: 32,
  变暗: 2,
  正片叠底: 3,
  颜色加深: 4,
  深色: 6,
  叠加: 1,
  线性加深: 5,
  变亮: 7,
  滤色: 8,
  颜色减淡: 9,
  添加: 10,
  浅色: 11,
  柔光: 12,
  强光: 14,
  亮光: 15,
  线性光: 16,
  点光: 17,
  实色混合: 18,
  差值: 19,
  排除: 20,
  划分: 22,
  减去: 29,
  色相: 25,
  饱和度: 26,
  颜色: 27,
  明度: 28,
  穿透: -1,
};
const textureBlends = [
  '正常',
  '正片叠底',
  '减去',
  '变暗',
  '颜色加深',
  '线性加深',
  '变亮',
  '颜色减淡',
  '叠加',
  '实色混合',
  '差值',
  '划分',
] as const;

const brushes = builtInGroups.flatMap((group) =>
  group.brushes.map(({ title, settings }): Sample => {
    const color = /水|喷|马/.test(title) ? blue : ink;
    return { name: `${group.title}，${title}`, brush: settings, color };
  }),
);

const pictures = Object.keys(import.meta.glob('../../../src/assets/brushes/*/*.png')).map((path) => {
  const [folder = '', file = ''] = path.split('/').slice(-2);
  return { folder, file };
});
const named = (settings: Readonly<Record<string, Properties>>, base: Properties): Sample[] =>
  Object.entries(settings).map(([name, brush]) => ({ name, brush: { ...base, ...brush } }));

const parts: Readonly<Record<string, readonly Sample[]>> = {
  '笔刷，用笔': brushes.map((sample) => ({ ...sample, strokes: [half(wave, 0), hatching(160, 290, 1)] })),
  '笔刷，用手指': brushes.map((sample) => ({ ...sample, strokes: [finger] })),
  '笔刷，写字与点': brushes.map((sample) => ({
    ...sample,
    strokes: [...write(10, 8, 0.95), ...write(120, 20, 0.5), ...write(180, 20, 0.3), ...taps],
    sizes: [0.5, 0.25, 0.12, 0.5].flatMap((size) => eternity.map(() => size)),
  })),
  压力与锥度: named(
    {
      '压力 → 尺寸': {},
      '压力 → 尺寸，反向': { ctrPressSize: -1 },
      '压力 → 流量': { ctrPressSize: 0, ctrPressFlow: 1 },
      '压力 → 流量，最强者胜': { ctrPressSize: 0, ctrPressFlow: 1, texFlowAccu: false },
      '最小尺寸 45%': { minSize: 45, maxSize: 100 },
      头部锥度: { ctrPressSize: 0, taperHS: 80, taperHSP: 1 },
      尾部锥度: { ctrPressSize: 0, taperTS: 80, taperTSP: 1 },
      两端锥度: { ctrPressSize: 0, taperHS: 50, taperHSP: 0.8, taperTS: 50, taperTSP: 0.8 },
    },
    pen,
  ),
  笔头与动态: named(
    {
      固定: { imgRotate: 0 },
      沿笔迹方向: { imgRotate: 1 },
      随机: { imgRotate: 2, step: 0.6 },
      角度: { imgRotate: 0, imgAngle: 45 },
      散布: { ...pen, step: 0.5, disperse: 3 },
      单轴散布: { ...pen, step: 0.5, disperse: 3, doubleAxis: false },
      数量: { ...pen, step: 1, imgQuan: 5, imgFlutter: 0.5, disperse: 2 },
      动态尺寸: { ...pen, step: 0.8, dymSize: 1 },
      动态流量: { ...pen, step: 0.8, dymFlow: 1 },
      动态角度: { step: 0.6, dymAngle: 0.3 },
      动态间距: { ...pen, step: 1.2, dymStep: 1 },
      色相抖动: { ...pen, step: 0.7, dymHue: 0.3 },
      饱和度抖动: { ...pen, step: 0.7, dymSaturation: 1 },
      亮度抖动: { ...pen, step: 0.7, dymBrightness: 0.7 },
      暗度抖动: { ...pen, step: 0.7, dymDarkness: 0.9 },
      双重笔刷: {
        dualBrush: { ...pen, image: 'head_20.png', currentSize: 50, step: 0.7, imgRotate: 2, disperse: 0.5 },
      },
    },
    flat,
  ).map((sample) => ({ ...sample, color: blue })),
  混色: named(
    {
      水洗: {},
      只涂抹: { mixPigment: 0 },
      长涂抹: { mixPigment: 0, dauberLength: 6, dauberStrength: 1 },
      多水: { mixMoisture: 0.9 },
      少水: { mixMoisture: 0.1 },
    },
    { ...pen, name: 11006, image: 'blur_50.png', currentSize: 34, ctrPressSize: 0 },
  ).map((sample) => ({ ...sample, color: [240, 190, 40], hasBars: true })),
  混合模式: Object.entries(blends).map(([name, imgBlend]) => ({
    name,
    brush: { ...pen, image: 'blur_70.png', currentSize: 44, ctrPressFlow: 0.5, ctrPressSize: 0, imgBlend },
    color: [200, 120, 60],
    hasBars: true,
  })),
  纹理模式: textureBlends.flatMap((name) =>
    [false, true].map((texForEveryNib) => ({
      name: texForEveryNib ? `${name}，每笔尖` : name,
      brush: {
        ...pen,
        image: 'blur_50.png',
        currentSize: 60,
        ctrPressSize: 0,
        ctrPressFlow: 0.8,
        texture: 'texture_28.png',
        texBlend: blends[name],
        texDeep: 0.9,
        texScale: 0.5,
        texAutoAdjusted: false,
        texForEveryNib,
      },
    })),
  ),
  纹理: pictures
    .filter(({ folder }) => folder === 'bgTexture')
    .map(({ file }) => ({
      name: file,
      brush: { ...pen, currentSize: 70, ctrPressSize: 0, texture: file, texDeep: 1, texAutoAdjusted: false },
    })),
  笔头: pictures
    .filter(({ folder }) => folder === 'headImage')
    .map(({ file }) => ({
      name: file,
      brush: { ...pen, image: file, currentSize: 40, ctrPressSize: 0.6, imgRotate: 1 },
    })),
  图章: pictures
    .filter(({ folder }) => folder === 'headImage')
    .map(({ file }) => ({
      name: file,
      brush: { ...pen, image: file, currentSize: 56, step: 0.9, dymSize: 0.5, dymAngle: 0.15, imgRotate: 0 },
      color: blue,
    })),
};

async function readPicture(source: Uint8Array<ArrayBuffer> | string): Promise<Pixels> {
  if (typeof source === 'string') throw new Error('The sheet has no files');
  const bitmap = await createImageBitmap(new Blob([source]), { premultiplyAlpha: 'none' });
  const context = new OffscreenCanvas(bitmap.width, bitmap.height).getContext('2d')!;
  context.drawImage(bitmap, 0, 0);
  return context.getImageData(0, 0, bitmap.width, bitmap.height);
}

async function show({
  name,
  brush,
  color = ink,
  strokes = [wave],
  sizes,
  hasBars,
}: Sample): Promise<HTMLElement> {
  const canvas = Object.assign(document.createElement('canvas'), { width, height });
  const context = canvas.getContext('2d')!;
  for (const [index, bar] of (hasBars ? ['#d8402f', '#2f62c8', '#f0f0f0', '#1d1d22'] : []).entries()) {
    context.fillStyle = bar;
    context.fillRect(20 + index * 60, 0, 60, height);
  }
  const images = await loadBrushImages(brush, readPicture);
  const pixels = context.getImageData(0, 0, width, height);
  for (const [index, points] of strokes.entries()) {
    const before = new ImageData(pixels.data.slice(), width, height);
    const page = { width, height, under: before, seed: index, erases: false };
    const settings = readStrokeSettings(brush);
    const size = Math.max(1, settings.size * (sizes?.[index] ?? 1));
    const stroke = new Stroke({ ...page, brush: { ...settings, size }, images, color });
    stroke.add(points);
    stroke.end();
    stroke.layOn(before, pixels, { left: 0, top: 0, width, height }, { keepsAlpha: false });
    stroke.release();
  }
  context.putImageData(pixels, 0, 0);
  const figure = document.createElement('figure');
  figure.append(canvas, name);
  return figure;
}

const wanted = decodeURIComponent(location.hash.slice(1));
for (const [title, samples] of Object.entries(parts)) {
  if (!title.includes(wanted)) continue;
  const section = document.createElement('section');
  document.body.append(Object.assign(document.createElement('h2'), { textContent: title }), section);
  for (const sample of samples) section.append(await show(sample));
}
document.body.dataset['done'] = 'true';
