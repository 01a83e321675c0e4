import { writePsdUint8Array, type Layer } from 'ag-psd';
import { expect, test } from 'vitest';
import { readPsdLayers } from './psdLayers.ts';

const paint = {
  left: 0,
  top: 0,
  imageData: { width: 1, height: 1, data: Uint8ClampedArray.of(9, 9, 9, 255) },
};
const glow = {
  enabled: true,
  opacity: 1,
  color: { r: 0, g: 0, b: 0 },
  size: { units: 'Pixels', value: 9 },
} as const;

test.each<[string, Layer, number]>([
  ['plain paint', paint, 0],
  ['an adjustment layer', { adjustment: { type: 'invert' } }, 1],
  ['a hidden adjustment layer', { adjustment: { type: 'invert' }, hidden: true }, 0],
  ['a glow in a group', { children: [{ ...paint, effects: { outerGlow: glow } }] }, 1],
  ['a glow that is switched off', { ...paint, effects: { outerGlow: { ...glow, enabled: false } } }, 0],
])("effects that can't be imported are counted: %s", (_, layer, count) => {
  const file = writePsdUint8Array({ width: 4, height: 4, children: [{ name: 'one', ...layer }] });
  expect(readPsdLayers(file).effectCount).toBe(count);
});
