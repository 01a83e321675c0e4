import { expect, test } from 'vitest';
import { HostError } from '../core/host/channel.ts';
import { parseLayerPixelReadout, parseLayerStackSnapshot } from './layerReplies.ts';
import { isEngineReleasedError } from './legacy.ts';
import { parseEngineNotice } from './notices.ts';

test.each([
  [
    { type: 'undoRedoChanged', viewId: 7.9, timestamp: 5, data: { undoSize: -3, redoSize: 2.9 } },
    { type: 'undoRedoChanged', viewId: 7, timestamp: 5, data: { undoSize: 0, redoSize: 2 } },
  ],
  [
    { type: 'DrawReady', viewId: 2, data: { a: 1 } },
    { type: 'unknown', viewId: 2, data: { a: 1 } },
  ],
  [
    { type: 'layerEditBlocked', data: [] },
    { type: 'layerEditBlocked', data: { layerId: 0, reason: 'locked' } },
  ],
  [['drawReady'], { type: 'unknown', viewId: undefined, data: { raw: ['drawReady'] } }],
])('reads the notice %j', (raw, event) => {
  expect(parseEngineNotice(raw)).toMatchObject(event);
});

test.each([
  { type: 4 },
  { type: 'drawReady', viewId: '1' },
  { type: 'layerSelected', data: { layerId: '3' } },
])('refuses the notice %j', (raw) => {
  expect(() => parseEngineNotice(raw)).toThrow();
});

test('reads all layers of the engine, or fails', () => {
  const layers = [
    { layerId: 9, name: ' 线稿 ', opacity: 1.7, mergeTargetBelowLayerId: 4, imageWidth: 20.5 },
    { layerId: 4, alpha: 80 },
    { layerId: 0, name: '无' },
    'x',
  ];
  const background = { r: 0.5 };
  const snapshot = parseLayerStackSnapshot({ layers, selectedLayerId: 9, backgroundLayer: background });
  expect(snapshot).toMatchObject({
    layers: [
      { layerId: 9, name: '线稿', opacity: 1, mergeTargetBelowLayerId: 4, imageWidth: 20, isHidden: false },
      { layerId: 4, name: '图层', opacity: 0.8, blendType: 0 },
    ],
    selectedLayerId: 9,
    background: { r: 0.5, g: 1, b: 1, isHidden: false },
  });
  expect(parseLayerStackSnapshot(undefined)).toEqual({ layers: [] });
  expect(() => parseLayerStackSnapshot({ layers: [...layers, { layerId: 5, imageWidth: '20' }] })).toThrow();
});

test('an image without size or bytes means an empty layer', () => {
  const image = Uint8Array.of(1, 2);
  expect(parseLayerPixelReadout({ image, width: 2, height: 1, offsetY: 7 })).toMatchObject({
    image,
    offsetY: 7,
  });
  for (const reply of [undefined, {}, { image, width: 0, height: 1 }, { image: 'x', width: 2, height: 1 }]) {
    expect(parseLayerPixelReadout(reply)).toBeUndefined();
  }
});

test('recognises errors of an engine that has released the canvas', () => {
  expect(isEngineReleasedError(new HostError('CONTEXT_RELEASED', ''))).toBe(true);
  expect(isEngineReleasedError(new HostError('X', 'already released'))).toBe(true);
  expect(isEngineReleasedError(new HostError('X', 'lost'))).toBe(false);
  expect(isEngineReleasedError(new Error('released'))).toBe(false);
});
