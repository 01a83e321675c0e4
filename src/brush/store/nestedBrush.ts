import { asJsonMap, type JsonMap } from '../../core/json.ts';
import { clamp } from '../../core/pixels/geometry.ts';
import { readNumber } from '../model/brush.ts';

/*
 * Converts brushes of programs that group the settings in nested objects, with other names and units. Missing settings
 * have the same defaults as ours, with a few exceptions.
 */

/** For each section, our names of the settings and theirs. */
const places: Readonly<Record<string, Readonly<Record<string, string>>>> = {
  strokes: {
    checkRef: 'reflayerEdgeCheckEnable',
    refTol: 'reflayerEdgeCheckTolerance',
    refEdge: 'reflayerEdgeCheckExtend',
  },
  heads: {
    hardness: 'hardness',
    roundness: 'roundness',
    imgRotate: 'rotation-type',
    rotateX: 'is-flip-x',
    rotateY: 'is-flip-y',
    isUseColor: 'is-use-head-color',
    imgQuan: 'head_count',
    imgFlutter: 'jitter_head_count',
    imgBlend: 'head_blendmode',
    doubleAxis: 'is_scatter_xy',
  },
  dynamics: {
    ctrSlopeSize: 'stylus-tilt-size',
    ctrSlopeFlow: 'stylus-tilt-flow',
    ctrSlopeGra: 'stylus-tilt-gradient',
  },
  jitters: {
    disperse: 'scatter',
    dymAngle: 'angle',
    dymSize: 'size',
    dymFlow: 'flow',
    dymStep: 'spacing',
    dymHue: 'hue',
    dymSaturation: 'saturation',
    dymBrightness: 'brightness',
    dymDarkness: 'darkness',
    dymTexPos: 'texture-position',
    dymTexDeep: 'texture-pressure',
  },
};

const texturePlaces: Readonly<Record<string, string>> = {
  texScale: 'scale',
  texBrightness: 'brightness',
  texContrast: 'contrast',
  texDeep: 'depth',
  texBlend: 'blendMode',
  texAutoAdjusted: 'scale-with-size',
  texInverted: 'is-invert',
  texPos: 'offset-xy',
  texAngle: 'angle',
  texForEveryNib: 'for-headtip',
};

/** Such a brush has at least one of these sections. */
export const isNestedBrush = (map: JsonMap) => ['imgs', 'strokes', 'heads'].some((section) => section in map);

/** Converts to our settings, without clamping the values. */
export function flattenBrush(map: JsonMap): JsonMap {
  const imgs = sectionOf(map, 'imgs');
  const strokes = sectionOf(map, 'strokes');
  const heads = sectionOf(map, 'heads');
  const dynamics = sectionOf(map, 'dynamics');
  const head = Math.round(readNumber(imgs.head) ?? -1);
  const angle = Math.round(readNumber(heads.angle) ?? 0);
  const copied = Object.entries(places).map(([name, names]) => renamed(sectionOf(map, name), names));
  return {
    ...(Object.assign({}, ...copied) as JsonMap),
    ...renamed(sectionOf(sectionOf(map, 'textures'), 'stroke-texture'), texturePlaces),
    ...mixingOf(heads, sectionOf(map, 'blends'), dynamics),
    image: head < 0 ? 'blur_100.png' : `head_${head}.png`,
    texture: imgs.texture === -1 ? undefined : imgs.texture,
    currentSize: clamp((readNumber(strokes.size) ?? 20) * 2.56, 1, 512),
    step: readNumber(heads.spacing) ?? 0.1,
    taperHS: strokes['taperHead-size'],
    taperHSP: (readNumber(strokes['taperHead-length']) ?? 0) / 100,
    taperTS: strokes['taperTail-size'],
    taperTSP: (readNumber(strokes['taperTail-length']) ?? 0) / 100,
    imgAngle: clamp(angle, 0, 359),
    ctrPressSize: dynamics['pressure-min-size'] ?? dynamics['pressure-max-size'],
    ctrPressFlow: dynamics['pressure-min-flow'] ?? dynamics['pressure-max-flow'],
    texFlowAccu: dynamics.glaze === true,
  };
}

function sectionOf(owner: JsonMap, name: string): JsonMap {
  const section = asJsonMap(owner[name] ?? {});
  if (!section) throw new Error(`qtm 笔刷的 ${name} 须为对象`);
  return section;
}

const renamed = (section: JsonMap, names: Readonly<Record<string, string>>): JsonMap =>
  Object.fromEntries(Object.entries(names).map(([key, name]) => [key, section[name]]));

/** If all values are that program's defaults, the brush neither smudges nor mixes. */
function mixingOf(heads: JsonMap, blends: JsonMap, dynamics: JsonMap): JsonMap {
  const values: readonly (readonly [key: string, value: unknown, fallback: number])[] = [
    ['dauberStrength', heads.smudge_strength, 0.5],
    ['dauberLength', heads.smudge_length, 2.5],
    ['dauberDim', heads.smudge_bluropt, 0.1],
    // Files have either kind of dash.
    ['mixMoisture', blends['mix—water'] ?? blends['mix-water'], 1],
    ['mixPigment', blends['mix-pigment'], 0.5],
    ['mixElongation', blends['mix—extension'] ?? blends['mix-extension'], 0.2],
    ['mixCtrPrPigment', dynamics['pressure-max-mix-amount'], 1],
    ['mixCtrPrMoisture', dynamics['pressure-max-mix-dilution'], 1],
    ['mixCtrSlPigment', dynamics['stylus-tilt-mixamount'], 1],
    ['mixCtrSlMoisture', dynamics['stylus-tilt-mixdilution'], 1],
  ];
  const read = values.map(
    ([key, value, fallback]) => [key, readNumber(value) ?? fallback, fallback] as const,
  );
  const isDefault = read.every(([, value, fallback]) => value === fallback);
  return isDefault ? {} : Object.fromEntries(read);
}
