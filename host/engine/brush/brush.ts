/** What the engine draws with: every setting that it can follow, in range. */
export interface Brush {
  readonly size: number;
  readonly flow: number;
  readonly opacity: number;
  readonly step: number;
  readonly addsUp: boolean;
  readonly pressureToSize: number;
  readonly pressureToFlow: number;
}

/** Reads the app's brush settings. What is missing takes its default, and what can't be read counts as missing. */
export function readBrush(properties: unknown): Brush {
  const given = (typeof properties === 'object' && properties ? properties : {}) as Record<string, unknown>;
  const number = (key: string, fallback: number, least: number, most: number) => {
    const value = given[key];
    return typeof value === 'number' && Number.isFinite(value)
      ? Math.min(most, Math.max(least, value))
      : fallback;
  };
  return {
    size: number('currentSize', 64, 0.5, 1024),
    flow: number('current', 1, 0, 1),
    opacity: number('opacity', 1, 0, 1),
    step: number('step', 0.14, 0.001, 10),
    addsUp: given['texFlowAccu'] !== false,
    pressureToSize: number('ctrPressSize', 1, -1, 1),
    pressureToFlow: number('ctrPressFlow', 1, -1, 1),
  };
}
