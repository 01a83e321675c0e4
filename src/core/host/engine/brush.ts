/**
 * The settings of a brush. All are optional. Unless a comment says otherwise, numbers go from 0 to 1, and flags are off
 * by default. Ignore unknown settings.
 */
export type EngineBrush = {
  /**
   * The kind of brush. 11006, 11039, 11042 and 11045 always smudge and mix. Others only do so if one of the settings
   * for that differs from its default. If `dauberStrength` is 0, the other `dauber` settings don't count. 11005 is
   * watercolour, 11076 an eraser.
   */
  readonly name?: number;
  /** The head: PNG data, an absolute path or the name of a built-in picture, in this order of priority. */
  readonly imagePNGData?: Uint8Array;
  readonly imagePath?: string;
  readonly image?: string;
  /** The texture, likewise. */
  readonly texturePNGData?: Uint8Array;
  readonly texturePath?: string;
  readonly texture?: string;

  /** In document pixels, up to 1024. Defaults to 64. */
  readonly currentSize?: number;
  /** In pixels of the preview. */
  readonly previewSize?: number;
  /** The sizes at the lightest and at full pressure, relative to each other. */
  readonly minSize?: number;
  readonly maxSize?: number;
  /** The flow of a single dab, and its limits. Defaults to 1. */
  readonly current?: number;
  readonly minOpacity?: number;
  readonly maxOpacity?: number;
  /** The limit for a whole stroke. Defaults to 1. */
  readonly opacity?: number;
  /** The distance between dabs, relative to their size. Defaults to 0.14. */
  readonly step?: number;
  /** Whether the dabs of a stroke add up. On by default. */
  readonly texFlowAccu?: boolean;
  /**
   * Keeps a stroke inside the field in which it began, as the other visible layers show it. `refTol` is how much
   * colours may differ in there, from 0 to 255, and `refEdge` how many pixels the stroke may run over its edge.
   */
  readonly checkRef?: boolean;
  readonly refTol?: number;
  readonly refEdge?: number;
  /** The tapers at the start and end of a stroke: length from 0 to 100, and strength. */
  readonly taperHS?: number;
  readonly taperHSP?: number;
  readonly taperTS?: number;
  readonly taperTSP?: number;

  /** Smudging: how much, how far in brush sizes (up to 6), and how blurred. Default to 0.5, 2.5 and 0.1. */
  readonly dauberStrength?: number;
  readonly dauberLength?: number;
  readonly dauberDim?: number;
  /** Mixing: water, pigment, and how long a picked-up colour lasts. Default to 0.5, 1 and 0.2. */
  readonly mixMoisture?: number;
  readonly mixPigment?: number;
  readonly mixElongation?: number;
  /** The influence of pressure (from -1 to 1) and tilt on pigment and water. Default to 1. */
  readonly mixCtrPrPigment?: number;
  readonly mixCtrPrMoisture?: number;
  readonly mixCtrSlPigment?: number;
  readonly mixCtrSlMoisture?: number;

  /** In degrees, counterclockwise. */
  readonly imgAngle?: number;
  /** 0: fixed, 1: follows the stroke, 2: random, 3: follows the tilt, 4 (default): follows the barrel rotation. */
  readonly imgRotate?: number;
  /** Heads per dab, from 1 to 16, and how much that varies. */
  readonly imgQuan?: number;
  readonly imgFlutter?: number;
  /** The old name of `imgFlutter`. */
  readonly imgVesk?: number;
  /** How far heads scatter, up to 10, and whether they also do so along the stroke (on by default). */
  readonly disperse?: number;
  readonly doubleAxis?: boolean;
  readonly imgBlend?: BrushBlendCode;
  /** Paints with the head's own colours. */
  readonly isUseColor?: boolean;

  /** From 0.1 to 10. Defaults to 1. */
  readonly texScale?: number;
  /** Whether the texture scales with the brush. On by default. */
  readonly texAutoAdjusted?: boolean;
  /** From -150 to 150, and from -50 to 100. */
  readonly texBrightness?: number;
  readonly texContrast?: number;
  readonly texInverted?: boolean;
  /** The strength of the texture. Defaults to 0.5. */
  readonly texDeep?: number;
  /** Defaults to 3. */
  readonly texBlend?: BrushBlendCode;
  /** The offset, relative to the texture's size. */
  readonly texPos?: number;
  /** In degrees, counterclockwise. */
  readonly texAngle?: number;
  /** Whether the texture moves with each dab. Otherwise it is fixed on the document. */
  readonly texForEveryNib?: boolean;

  /** Random variation from dab to dab. */
  readonly dymAngle?: number;
  readonly dymSize?: number;
  readonly dymFlow?: number;
  readonly dymStep?: number;
  readonly dymHue?: number;
  readonly dymSaturation?: number;
  readonly dymBrightness?: number;
  readonly dymDarkness?: number;
  readonly dymTexPos?: number;
  readonly dymTexDeep?: number;
  /** The influence of pressure on size and flow, from -1 to 1. Default to 1. */
  readonly ctrPressSize?: number;
  readonly ctrPressFlow?: number;
  /** The influence of tilt on size (up to 2) and flow, and how much the head fades to one side. */
  readonly ctrSlopeSize?: number;
  readonly ctrSlopeFlow?: number;
  readonly ctrSlopeGra?: number;

  /** Paint stays only where this second brush would also leave some. */
  readonly dualBrush?: EngineBrush;
};

/**
 * 0 normal, 1 overlay, 2 darken, 3 multiply, 4 colour burn, 5 linear burn, 6 darker colour, 7 lighten, 8 screen, 9
 * colour dodge, 10 linear dodge, 11 lighter colour, 12 soft light, 14 hard light, 15 vivid light, 16 linear light, 17
 * pin light, 18 hard mix, 19 difference, 20 exclusion, 22 divide, 25 hue, 26 saturation, 27 colour, 28 luminosity, 29
 * subtract, 30 dissolve, 31 behind, 32 clear.
 */
type BrushBlendCode = number;

/**
 * 0 normal, 1 multiply, 2 screen, 3 overlay, 4 darken, 5 lighten, 6 colour burn, 7 colour dodge, 8 linear burn, 9
 * linear dodge, 10 hard light, 11 soft light, 12 saturation, 13 hue, 14 luminosity, 15 colour, 16 difference, 17
 * exclusion.
 */
export type LayerBlendCode = number;
