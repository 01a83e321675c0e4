import type { EngineBrush } from '../../../src/core/host/engine/brush.ts';
import { clamp } from '../../../src/core/pixels/geometry.ts';

/** What determines the rotation of the head. */
type Rotation = 'fixed' | 'direction' | 'random' | 'tilt' | 'barrel';

export interface Taper {
  /** From 0 to 1. */
  readonly length: number;
  /** How much narrower the tip is, from 0 to 1. */
  readonly strength: number;
}

export interface TextureSettings {
  readonly depth: number;
  readonly scale: number;
  readonly scalesWithSize: boolean;
  readonly brightness: number;
  readonly contrast: number;
  readonly inverted: boolean;
  readonly angle: number;
  readonly position: number;
  readonly blend: number;
  /** Whether the texture moves with each dab. Otherwise it is fixed on the document, like paper. */
  readonly perDab: boolean;
}

export interface Jitter {
  readonly size: number;
  readonly flow: number;
  readonly angle: number;
  readonly step: number;
  readonly hue: number;
  readonly saturation: number;
  readonly brightness: number;
  readonly darkness: number;
  readonly texturePosition: number;
  readonly textureDepth: number;
}

/** How a brush mixes with colour that is already on the layer. */
export interface Wetness {
  /** How much of each dab is smudged colour. */
  readonly smudge: number;
  /** How far colour is smudged, in brush sizes. */
  readonly smudgeLength: number;
  readonly smudgeBlur: number;
  readonly water: number;
  readonly pigment: number;
  /** How long the brush keeps a picked-up colour. */
  readonly stretch: number;
  readonly pressureToPigment: number;
  readonly pressureToWater: number;
  readonly tiltToPigment: number;
  readonly tiltToWater: number;
}

/** Keeps a stroke inside the field of the other layers' picture in which it began. */
export interface Boundary {
  /** The maximum difference per colour channel within the field. */
  readonly tolerance: number;
  /** How many pixels the stroke may run over the field's edge. */
  readonly edge: number;
}

/** The app's brush settings, complete and in range. Angles are in radians. */
export interface StrokeSettings {
  readonly size: number;
  /** The minimum that pressure and tilt leave, relative to the size. */
  readonly minSize: number;
  readonly flow: number;
  readonly minFlow: number;
  readonly opacity: number;
  /** The distance between dabs, relative to the size. */
  readonly step: number;
  /** Whether dabs of a stroke add up. Otherwise, the strongest one counts. */
  readonly addsUp: boolean;
  readonly pressureToSize: number;
  readonly pressureToFlow: number;
  readonly tiltToSize: number;
  readonly tiltToFlow: number;
  /** How much a tilted head fades towards the side that it leans to. */
  readonly tiltToFade: number;
  readonly taperStart: Taper;
  readonly taperEnd: Taper;
  readonly usesHeadColors: boolean;
  readonly rotation: Rotation;
  readonly angle: number;
  readonly heads: number;
  readonly headsJitter: number;
  readonly scatter: number;
  readonly scattersAlong: boolean;
  readonly blend: number;
  readonly textureSettings: TextureSettings;
  readonly jitter: Jitter;
  readonly wetness: Wetness | undefined;
  /** Wide strokes leave streaks at low pressure or high speed. */
  readonly hasHairs: boolean;
  /** The stroke dries darkest along its outer edge. */
  readonly pools: boolean;
  /** Paint stays only where this second brush would also leave some. */
  readonly dual: StrokeSettings | undefined;
  readonly boundary: Boundary | undefined;
}

/** These kinds of brush always smudge and mix. */
const wetKinds = new Set([11006, 11039, 11042, 11045]);
/** The defaults of the settings for it. Other brushes only smudge and mix if one of these was changed. */
const wetDefaults = {
  dauberStrength: 0.5,
  dauberLength: 2.5,
  dauberDim: 0.1,
  mixMoisture: 0.5,
  mixPigment: 1,
  mixElongation: 0.2,
  mixCtrPrPigment: 1,
  mixCtrPrMoisture: 1,
  mixCtrSlPigment: 1,
  mixCtrSlMoisture: 1,
};
const watercolor = 11005;
/** Brushes of hair; those that don't turn with the stroke are soft pads. */
const hairyKinds = new Set([11003, 11006, 17001]);
const rotations: readonly Rotation[] = ['fixed', 'direction', 'random', 'tilt', 'barrel'];

/** Reads the app's brush settings. Missing and invalid ones get their defaults. */
export function readStrokeSettings(properties: unknown): StrokeSettings {
  const given = new Settings(properties);
  const { number, flag, code } = given;
  const most = number('maxSize', 128, 1, 4096);
  const flowFloor = number('minOpacity', 0, 0, 1);
  const dual = properties && (properties as Record<string, unknown>)['dualBrush'];
  const rotation = rotations[code('imgRotate', 4)] ?? 'fixed';
  const smudges = number('dauberStrength', 0.5, 0, 1) >= 0.005;
  const isWet =
    wetKinds.has(code('name', -1)) ||
    Object.entries(wetDefaults).some(([key, value]) => {
      // Whoever lowers the smudging to 0 doesn't want any, however long or blurred.
      if (!smudges && key.startsWith('dauber')) return false;
      // A slider that was moved back may be off by less than its label shows.
      const shown = key === 'dauberLength' ? 0.1 : 0.01;
      return Math.abs(number(key as keyof EngineBrush, value, -1, 6) - value) >= shown / 2;
    });
  return {
    size: number('currentSize', 64, 0.5, 1024),
    minSize: Math.min(1, number('minSize', 0, 0, 4096) / most),
    flow: number('current', 1, flowFloor, Math.max(flowFloor, number('maxOpacity', 1, 0, 1))),
    minFlow: flowFloor,
    opacity: number('opacity', 1, 0, 1),
    step: number('step', 0.14, 0.001, 10),
    addsUp: flag('texFlowAccu', true),
    pressureToSize: number('ctrPressSize', 1, -1, 1),
    pressureToFlow: number('ctrPressFlow', 1, -1, 1),
    tiltToSize: number('ctrSlopeSize', 0, 0, 2),
    tiltToFlow: number('ctrSlopeFlow', 0, 0, 1),
    tiltToFade: number('ctrSlopeGra', 0, 0, 1),
    taperStart: { length: number('taperHS', 0, 0, 100) / 100, strength: number('taperHSP', 0, 0, 1) },
    taperEnd: { length: number('taperTS', 0, 0, 100) / 100, strength: number('taperTSP', 0, 0, 1) },
    usesHeadColors: flag('isUseColor', false),
    rotation,
    angle: given.angle('imgAngle'),
    heads: Math.round(number('imgQuan', 1, 1, 16)),
    headsJitter: number('imgFlutter', number('imgVesk', 0, 0, 1), 0, 1),
    scatter: number('disperse', 0, 0, 10),
    scattersAlong: flag('doubleAxis', true),
    blend: code('imgBlend', 0),
    textureSettings: {
      depth: number('texDeep', 0.5, 0, 1),
      scale: number('texScale', 1, 0.1, 10),
      scalesWithSize: flag('texAutoAdjusted', true),
      brightness: number('texBrightness', 0, -150, 150),
      contrast: number('texContrast', 0, -50, 100),
      inverted: flag('texInverted', false),
      angle: given.angle('texAngle'),
      position: number('texPos', 0, 0, 1),
      blend: code('texBlend', 3),
      perDab: flag('texForEveryNib', false),
    },
    jitter: {
      size: number('dymSize', 0, 0, 1),
      flow: number('dymFlow', 0, 0, 1),
      angle: number('dymAngle', 0, 0, 1),
      step: number('dymStep', 0, 0, 1),
      hue: number('dymHue', 0, 0, 1),
      saturation: number('dymSaturation', 0, 0, 1),
      brightness: number('dymBrightness', 0, 0, 1),
      darkness: number('dymDarkness', 0, 0, 1),
      texturePosition: number('dymTexPos', 0, 0, 1),
      textureDepth: number('dymTexDeep', 0, 0, 1),
    },
    wetness: isWet ? wetnessOf(given) : undefined,
    hasHairs: hairyKinds.has(code('name', -1)) && rotation === 'direction',
    pools: code('name', -1) === watercolor,
    dual: dual && typeof dual === 'object' ? readStrokeSettings(dual) : undefined,
    boundary: flag('checkRef', false)
      ? { tolerance: number('refTol', 0, 0, 255), edge: Math.round(number('refEdge', 2, 0, 50)) }
      : undefined,
  };
}

function wetnessOf({ number }: Settings): Wetness {
  const value = (key: keyof typeof wetDefaults, least: number, most: number) =>
    number(key, wetDefaults[key], least, most);
  return {
    smudge: value('dauberStrength', 0, 1),
    smudgeLength: value('dauberLength', 0, 6),
    smudgeBlur: value('dauberDim', 0, 1),
    water: value('mixMoisture', 0, 1),
    pigment: value('mixPigment', 0, 1),
    stretch: value('mixElongation', 0, 1),
    pressureToPigment: value('mixCtrPrPigment', -1, 1),
    pressureToWater: value('mixCtrPrMoisture', -1, 1),
    tiltToPigment: value('mixCtrSlPigment', 0, 1),
    tiltToWater: value('mixCtrSlMoisture', 0, 1),
  };
}

class Settings {
  private readonly values: Readonly<Partial<Record<keyof EngineBrush, unknown>>>;

  constructor(properties: unknown) {
    this.values = typeof properties === 'object' && properties ? (properties as Record<string, unknown>) : {};
  }

  readonly number = (key: keyof EngineBrush, fallback: number, least: number, most: number): number => {
    const value = this.values[key];
    const known = typeof value === 'number' && Number.isFinite(value) ? value : fallback;
    return clamp(known, least, most);
  };

  readonly code = (key: keyof EngineBrush, fallback: number): number => {
    const value = this.values[key];
    return typeof value === 'number' && Number.isFinite(value) ? Math.round(value) : fallback;
  };

  readonly flag = (key: keyof EngineBrush, fallback: boolean): boolean => {
    const value = this.values[key];
    return typeof value === 'boolean' ? value : fallback;
  };

  /** In degrees counterclockwise, like the heads that the app renders. */
  angle(key: keyof EngineBrush): number {
    return (-this.code(key, 0) * Math.PI) / 180;
  }
}
