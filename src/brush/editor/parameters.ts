import { maxSizeOf, type Brush, type CompleteBrush } from '../model/brush.ts';

/* The rows of the brush editor, by section. */

type KeysOf<T> = {
  [K in keyof CompleteBrush]-?: CompleteBrush[K] extends T ? K : never;
}[keyof CompleteBrush];

type NumberKey = Extract<KeysOf<number>, string>;
type SwitchKey = Extract<KeysOf<boolean>, string>;

type Range = readonly [min: number, max: number];

export type Row =
  | { readonly kind: 'heading'; readonly label: string }
  | { readonly kind: 'switch'; readonly key: SwitchKey; readonly label: string }
  | {
      readonly kind: 'slider';
      readonly key: NumberKey;
      readonly label: string;
      readonly rangeFor: (brush: CompleteBrush) => Range;
      readonly form: Form;
      /** Above 1, small values get more of the slider's length. */
      readonly curve: number;
    }
  | {
      readonly kind: 'choice';
      readonly key: NumberKey;
      readonly label: string;
      readonly options: Options;
      /** Also names values that `options` doesn't offer. */
      readonly nameOf: (value: number) => string;
    }
  | { readonly kind: 'taper' }
  /** The head or the texture, with its switches. */
  | { readonly kind: 'picture'; readonly picture: 'shape' | 'texture'; readonly switches: readonly Row[] };

type Options = readonly (readonly [value: number, label: string])[];

/** Rounds halves away from zero. */
export const round = (value: number) => Math.sign(value) * Math.round(Math.abs(value)) || 0;

interface Form {
  readonly text: (value: number) => string;
  /** The smallest change that shows in the text. */
  readonly step: number;
  /** Stored as an integer. */
  readonly isWhole?: true;
}

const percent: Form = { text: (value) => `${round(value * 100)}%`, step: 0.01 };
const wholePercent: Form = { text: (value) => `${round(value)}%`, step: 1, isWhole: true };
const degrees: Form = { text: (value) => `${round(value)}°`, step: 1, isWhole: true };
const pixels: Form = { text: (value) => `${round(value)} 像素`, step: 1 };
const pixelsOrNone: Form = { text: (value) => (value <= 0 ? '0%' : pixels.text(value)), step: 1 };
const whole: Form = { text: (value) => String(round(value)), step: 1, isWhole: true };
const decimals = (count: number): Form => ({ text: (value) => value.toFixed(count), step: 10 ** -count });

const heading = (label: string): Row => ({ kind: 'heading', label });
const toggle = (key: SwitchKey, label: string): Row => ({ kind: 'switch', key, label });

function slider(
  key: NumberKey,
  label: string,
  range: Range | ((brush: CompleteBrush) => Range) = [0, 1],
  form = percent,
  curve = 1,
): Row {
  return {
    kind: 'slider',
    key,
    label,
    rangeFor: typeof range === 'function' ? range : () => range,
    form,
    curve,
  };
}

/** How the head rotates. Older brushes may have modes that are no longer offered. */
const rotations: Options = [
  [0, '固定'],
  [2, '随机'],
  [4, '沿笔杆（Vesk）'],
];
const olderRotations: Readonly<Record<number, string>> = { 1: '沿笔迹方向', 3: '手写笔倾斜' };

/** Blend modes, by the engine's codes. */
const shapeBlends: Options = [
  [0, '标准'],
  [30, '溶解'],
  [31, '背后'],
  [32, '清除'],
  [2, '变暗'],
  [3, '正片叠底'],
  [4, '颜色加深'],
  [6, '深色'],
  [1, '叠加'],
  [5, '线性加深'],
  [7, '变亮'],
  [8, '滤色'],
  [9, '颜色减淡'],
  [10, '添加'],
  [11, '浅色'],
  [12, '柔光'],
  [14, '强光'],
  [15, '亮光'],
  [16, '线性光'],
  [17, '点光'],
  [18, '实色混合'],
  [19, '差值'],
  [20, '排除'],
  [22, '划分'],
  [29, '减去'],
  [25, '色相'],
  [26, '饱和度'],
  [27, '颜色'],
  [28, '明度'],
  [-1, '穿透'],
];
const textureBlends = [0, 3, 29, 2, 4, 5, 7, 9, 1, 18, 19, 22].map((code) =>
  shapeBlends.find(([value]) => value === code)!,
);

const labelIn = (options: Options, value: number) => options.find(([each]) => each === value)?.[1];
const blendName = (code: number) => labelIn(shapeBlends, code) ?? `未知(${code})`;
const rotationName = (value: number) =>
  labelIn(rotations, value) ?? olderRotations[value] ?? `未文档值 (${value})`;

const upToMaxSize = (brush: Brush): Range => [0, maxSizeOf(brush)];

export interface Section {
  readonly title: string;
  readonly rows: readonly Row[];
}

export const sections: readonly Section[] = [
  {
    title: '线条',
    rows: [
      heading('路径'),
      slider('current', '流量', ({ minOpacity, maxOpacity }) => [
        minOpacity,
        Math.max(minOpacity, maxOpacity),
      ]),
      slider('opacity', '透明度'),
      toggle('texFlowAccu', '流量累积'),
      slider('step', '间距', [0.001, 10], percent, 3),
      slider('maxSize', '最大尺寸', [1, 512], pixels, 2),
      slider('minSize', '最小尺寸', upToMaxSize, pixelsOrNone, 2),
      slider('currentSize', '当前尺寸', upToMaxSize, pixels, 2),
      slider('maxOpacity', '最大不透明度'),
      slider('minOpacity', '最小不透明度'),
      heading('锥度'),
      { kind: 'taper' },
      slider('taperHS', '头部尺寸', [0, 100], wholePercent),
      slider('taperTS', '尾部尺寸', [0, 100], wholePercent),
      slider('taperHSP', '锥头比例'),
      slider('taperTSP', '锥尾比例'),
      heading('涂抹'),
      slider('dauberStrength', '涂抹强度'),
      slider('dauberLength', '涂抹长度', [0, 6], decimals(1)),
      slider('dauberDim', '涂抹模糊'),
      heading('参考图层'),
      toggle('checkRef', '检查参考边界'),
      slider('refTol', '边界容差', [0, 255], whole),
      slider('refEdge', '边界边缘', [0, 20], whole),
    ],
  },
  {
    title: '图形',
    rows: [
      {
        kind: 'picture',
        picture: 'shape',
        switches: [toggle('rotateX', '水平翻转'), toggle('rotateY', '垂直翻转')],
      },
      slider('hardness', '硬度', [0.01, 1]),
      slider('roundness', '圆度', [0.01, 1]),
      slider('imgAngle', '角度', [0, 359], degrees),
      slider('imgQuan', '数量', [1, 16], whole),
      slider('imgFlutter', '数量抖动'),
      toggle('doubleAxis', '两轴散布'),
      slider('disperse', '散布', [0, 10], decimals(2), 2),
      { kind: 'choice', key: 'imgBlend', label: '形状混合模式', options: shapeBlends, nameOf: blendName },
      { kind: 'choice', key: 'imgRotate', label: '旋转方式', options: rotations, nameOf: rotationName },
      toggle('isUseColor', '使用笔头原色'),
    ],
  },
  {
    title: '纹理',
    rows: [
      {
        kind: 'picture',
        picture: 'texture',
        switches: [toggle('texFlipX', '水平翻转'), toggle('texFlipY', '垂直翻转')],
      },
      slider('texScale', '纹理缩放', [0.1, 10], percent, 3),
      slider('texBrightness', '纹理亮度', [-150, 150], whole),
      slider('texContrast', '纹理对比度', [-50, 100], whole),
      slider('texDeep', '纹理深度'),
      { kind: 'choice', key: 'texBlend', label: '纹理混合模式', options: textureBlends, nameOf: blendName },
      slider('texPos', '纹理位置'),
      slider('texAngle', '纹理角度', [0, 359], degrees),
      toggle('texForEveryNib', '每笔尖纹理'),
      toggle('texAutoAdjusted', '随尺寸调节纹理'),
      toggle('texInverted', '纹理反相'),
    ],
  },
  {
    title: '混色',
    rows: [
      heading('混色'),
      slider('mixMoisture', '水分量'),
      slider('mixPigment', '颜料量'),
      slider('mixElongation', '色延伸'),
      heading('压力'),
      slider('mixCtrPrPigment', '压力颜料', [-1, 1], decimals(2)),
      slider('mixCtrPrMoisture', '压力水分', [-1, 1], decimals(2)),
      heading('倾斜'),
      slider('mixCtrSlPigment', '倾斜颜料'),
      slider('mixCtrSlMoisture', '倾斜水分'),
    ],
  },
  {
    title: '笔控制',
    rows: [
      heading('笔控制'),
      slider('ctrPressSize', '压力尺寸', [-1, 1], decimals(2)),
      slider('ctrPressFlow', '压力流量', [-1, 1], decimals(2)),
      slider('ctrSlopeSize', '倾斜尺寸', [0, 2], decimals(2)),
      slider('ctrSlopeFlow', '倾斜流量'),
      slider('ctrSlopeGra', '倾斜渐变'),
    ],
  },
  {
    title: '动态',
    rows: [
      heading('动态'),
      slider('dymAngle', '动态角度'),
      slider('dymSize', '动态尺寸'),
      slider('dymFlow', '动态流量'),
      slider('dymStep', '动态间距'),
      slider('dymHue', '色相抖动'),
      slider('dymSaturation', '饱和度抖动'),
      slider('dymBrightness', '亮度抖动'),
      slider('dymDarkness', '暗度抖动'),
      slider('dymTexPos', '纹理位置抖动'),
      slider('dymTexDeep', '纹理深度抖动'),
    ],
  },
];
