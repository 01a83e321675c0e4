import type { Combination } from './engine.ts';

/** Combines two selections of the same area. Values say how far each pixel is selected, from 0 to 255. */
export function combineValues(
  old: Uint8Array<ArrayBuffer> | undefined,
  shape: Uint8Array<ArrayBuffer>,
  combination: Combination,
): Uint8Array<ArrayBuffer> {
  if (combination === 'replace') return shape;
  const values = old ? old.slice() : new Uint8Array(shape.length);
  for (let i = 0; i < values.length; i += 1) {
    const added = shape[i]!;
    if (added === 0) continue;
    const value = values[i]!;
    if (combination === 'add') values[i] = Math.max(value, added);
    else if (combination === 'subtract') values[i] = Math.max(0, value - added);
    else values[i] = Math.abs(value - added);
  }
  return values;
}
