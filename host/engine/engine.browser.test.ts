import { afterAll, beforeAll, expect, it } from 'vitest';
import { writeFile } from '../../src/core/files.ts';
import { openEngine, type Engine } from './index.ts';
import { readPng, writePng } from './png.ts';

const canvas = 'art.zenva.canvas/pelnix';
const plugin = 'new_zenva_plugin';

let engine: Engine;
let element: HTMLElement;
const events: { readonly type: string; readonly data: Record<string, unknown> }[] = [];
const notices: unknown[] = [];

beforeAll(() => {
  engine = openEngine();
  element = document.createElement('div');
  element.style.cssText = 'width: 300px; height: 200px';
  document.body.append(element);
  engine.listen(`${plugin}/events`, (_, event) => events.push(event as (typeof events)[number]));
  engine.listen(canvas, (_, notice) => notices.push(notice));
});

afterAll(() => element.remove());

const call = (method: string, argument?: unknown) => engine.call(canvas, method, argument);
const ask = (method: string, argument?: unknown) => engine.call(plugin, method, argument) as Promise<never>;

/** A stroke in document pixels: at this size each one is a logical pixel of the view. */
async function draw(...places: readonly (readonly [x: number, y: number])[]): Promise<void> {
  const sample = ([x, y]: readonly [number, number], time: number) => {
    return { x: x + 50, y: y + 50, pressure: 1, tilt: 0, azimuth: 0, twist: 0, time };
  };
  const samples = places.map((place, i) => sample(place, i * 8));
  engine.tell('view', 'point', { id: 1, kind: 'mouse', phase: 'down', samples: samples.slice(0, 1) });
  engine.tell('view', 'point', { id: 1, kind: 'mouse', phase: 'move', samples });
  engine.tell('view', 'point', { id: 1, kind: 'mouse', phase: 'up', samples: samples.slice(-1) });
}

it('opens stored layers, takes strokes and gives back every pixel', async () => {
  // Thin paint is what other ways to store pictures lose.
  const data = Uint8ClampedArray.from({ length: 20 * 10 * 4 }, (_, i) =>
    i % 4 === 3 ? (i % 7) + 1 : i % 251,
  );
  await writeFile('/documents/canvas_images/1/a.png', writePng({ width: 20, height: 10, data }));

  expect(await call('getCanvasSurfaceDiagnostics')).toMatchObject({ didCreateSDKContext: false });
  await call('bootstrapAndroidCanvasEnvironment', {
    width: 200,
    height: 100,
    callbackMethod: 'onZenvaEvent',
  });
  const view = engine.attach(element);
  expect(await ask('getDiagnostics')).toEqual({
    activeViewId: view.id,
    drawReady: true,
    documentRestoreFailed: false,
    layerBootstrapInProgress: true,
  });

  const path = '/documents/canvas_images/1/a.png';
  const stored = [
    {
      type: 0,
      name: '底色',
      alpha: 1,
      blendMode: 0,
      offsetX: 0,
      offsetY: 0,
      isHidden: false,
      isLocked: false,
    },
    {
      type: 0,
      name: '草稿',
      alpha: 0.5,
      blendMode: 1,
      offsetX: 30,
      offsetY: 15,
      imgPath: path,
      isHidden: false,
    },
  ];
  const ids = (await call('createCachedLayers', stored)) as number[];
  expect(ids).toHaveLength(2);
  for (const id of ids) {
    await call('copyLayer', id);
    await call('deleteLayers', [id]);
  }
  expect(notices).toHaveLength(2);
  await call('notifyPrepareDone', { restartSurface: false });

  const snapshot = (await ask('getLayerStackSnapshot')) as { layers: { layerId: number }[] };
  expect(snapshot.layers).toMatchObject([
    { opacity: 0.5, blendType: 1, imageOffsetX: 30, imageOffsetY: 15, imageWidth: 20, imageHeight: 10 },
    { imageWidth: 0, imageHeight: 0 },
  ]);
  const [top, bottom] = snapshot.layers.map(({ layerId }) => layerId) as [number, number];
  const image = (await ask('getImageOnLayer', { layerId: top })) as { image: Uint8Array };
  expect(readPng(image.image)).toEqual({ width: 20, height: 10, data });
  expect(await ask('getImageOnLayer', { layerId: bottom })).toBeUndefined();

  await call('switchToLayer', { lid: bottom, addHistory: false });
  await call('syncBrushProperties', { properties: { currentSize: 10 }, drawMode: 1, isEnded: true });
  await call('setBrushDrawColor', [200, 100, 50]);
  events.length = 0;
  await draw([20, 50], [60, 50]);
  await expect.poll(() => events.map(({ type }) => type)).toContain('strokeEnded');
  expect(events.find(({ type }) => type === 'undoRedoChanged')?.data).toEqual({ undoSize: 1, redoSize: 0 });
  const drawn = (await ask('getImageOnLayer', { layerId: bottom })) as { image: Uint8Array; width: number };
  expect(drawn.width).toBeGreaterThan(45);

  await call('undo');
  expect(await ask('getImageOnLayer', { layerId: bottom })).toBeUndefined();
  await call('redo');
  expect(await ask('getImageOnLayer', { layerId: bottom })).toEqual(drawn);
});
