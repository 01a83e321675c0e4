import { afterEach, expect, test } from 'vitest';
import { checksum } from '../../src/core/checksum.ts';
import { AppEventBus } from '../../src/core/events.ts';
import { folders, listFolder, removeFile, writeFile } from '../../src/core/files.ts';
import { pngChunk, readPng, writePng } from '../../src/core/pixels/png.ts';
import { databaseLost } from '../../src/core/storage.ts';
import { documentSize, openTestDocument, openTestEngine } from './testEngine.ts';

const engine = openTestEngine();

const side = 2048;
/** A picture of `side` × `side` that takes long to decode. */
function makeNoise(): Uint8Array<ArrayBuffer> {
  const words = Uint32Array.from({ length: side * side }, (_, i) => Math.imul(i, 2654435761) | 0xff000000);
  return writePng({ width: side, height: side, data: new Uint8ClampedArray(words.buffer) });
}

afterEach(async () => {
  await engine.call('destroySDKContext');
  engine.events.length = 0;
});

test('opens stored layers, draws strokes and returns all pixels exactly', async () => {
  // Other formats lose colour in almost transparent pixels.
  const data = Uint8ClampedArray.from({ length: 20 * 10 * 4 }, (_, i) =>
    i % 4 === 3 ? (i % 7) + 1 : i % 251,
  );
  const path = '/documents/canvas_images/1/a.png';
  await writeFile(path, writePng({ width: 20, height: 10, data }));

  const { call, ask, draw, events, notices } = engine;
  expect(await call('getCanvasSurfaceDiagnostics')).toMatchObject({ didCreateSDKContext: false });
  await call('bootstrapAndroidCanvasEnvironment', {
    width: 200,
    height: 100,
    callbackMethod: 'onZenvaEvent',
  });
  expect(await ask('getDiagnostics')).toEqual({
    activeViewId: 1,
    drawReady: true,
    documentRestoreFailed: false,
    layerBootstrapInProgress: true,
  });

  const ids = (await call('createCachedLayers', [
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
      isClipmask: true,
    },
  ])) as number[];
  for (const id of ids) {
    await call('copyLayer', id);
    await call('deleteLayers', [id]);
  }
  expect(notices).toMatchObject([{ action: 1 }, { action: 1 }]);
  await call('notifyPrepareDone', { restartSurface: false });

  const snapshot = (await ask('getLayerStackSnapshot')) as {
    readonly layers: readonly { layerId: number }[];
  };
  expect(snapshot.layers).toMatchObject([
    {
      opacity: 0.5,
      blendType: 1,
      clipMask: true,
      imageOffsetX: 30,
      imageOffsetY: 15,
      imageWidth: 20,
      imageHeight: 10,
    },
    { opacity: 1, clipMask: false, imageWidth: 0, imageHeight: 0 },
  ]);
  const [top, bottom] = snapshot.layers.map(({ layerId }) => layerId) as [number, number];
  const image = (await ask('getImageOnLayer', { layerId: top })) as { readonly image: Uint8Array };
  expect(readPng(image.image)).toEqual({ width: 20, height: 10, data });
  expect(await ask('getImageOnLayer', { layerId: bottom })).toBeUndefined();

  await call('switchToLayer', { lid: bottom, addHistory: false });
  await call('syncBrushProperties', { properties: { currentSize: 10 }, drawMode: 1, isEnded: true });
  events.length = 0;
  draw([
    [20, 50],
    [60, 50],
  ]);
  await expect.poll(() => events.map(({ type }) => type)).toContain('strokeEnded');
  expect(events.find(({ type }) => type === 'undoRedoChanged')?.data).toEqual({ undoSize: 1, redoSize: 0 });
  const drawn = (await ask('getImageOnLayer', { layerId: bottom })) as { readonly width: number };
  expect(drawn.width).toBeGreaterThan(45);

  await call('undo');
  expect(await ask('getImageOnLayer', { layerId: bottom })).toBeUndefined();
  await call('redo');
  expect(await ask('getImageOnLayer', { layerId: bottom })).toEqual(drawn);
});

test('people draw on the chosen layer while the others load', async () => {
  const paint = makeNoise();
  const paths = ['a', 'b'].map((name) => `/documents/canvas_images/1/${name}.png`);
  for (const path of paths) await writeFile(path, paint);

  const { document, brush } = engine.engine.tools;
  await document.create(side, side);
  const place = { offsetX: 0, offsetY: 0 };
  const files = [
    { name: '草稿', ...place },
    ...paths.map((path) => ({ name: path, path, isHidden: true, ...place })),
  ];
  const [chosen, ...others] = await document.load(files, 0);
  const [, opened] = await Promise.all([document.start(), document.snapshot()]);
  await brush.choose({ properties: { currentSize: 40 }, erases: false, hasNewImages: true });
  await brush.setColor([200, 100, 50]);
  engine.engine.tell('view', 'show', { x: 150, y: 100 }, side);
  engine.draw([
    [0, 50],
    [200, 50],
  ]);
  const middle = (50 * 200 + 100) * 4;
  await expect.poll(() => [...engine.look().subarray(middle, middle + 4)]).toEqual([200, 100, 50, 255]);

  const known = new Map(opened.layers.map(({ layer, version }) => [layer.id, version]));
  const { saved } = await document.save(known, '/temporary/early', false);
  expect(saved.map(({ layerId }) => layerId)).toEqual([chosen]);
  for (const id of others) {
    // Comparing all bytes would take minutes.
    expect(checksum((await document.layerImage(id))!.image)).toBe(checksum(paint));
  }
  await document.undo();
  expect(await document.layerImage(chosen!)).toBeUndefined();
});

test('while layers load, no stroke waits for a save, a cancelled one disappears, and colours wait', async () => {
  const path = '/documents/large.png';
  await writeFile(path, makeNoise());
  const { look, touch, engine: own } = openTestEngine();
  const { document, brush, view } = own.tools;
  await document.create(side, side);
  own.tell('view', 'show', { x: 150, y: 100 }, side);
  await brush.choose({ properties: { currentSize: 40 }, erases: false, hasNewImages: true });
  const place = { offsetX: 0, offsetY: 0 };
  const stored = Array.from({ length: 16 }, (_, i) => ({ name: `图层 ${i}`, path, ...place }));
  await document.load([...stored, { name: '草稿', ...place }], 16);
  const [, opened] = await Promise.all([document.start(), document.snapshot()]);

  const known = new Map(opened.layers.map(({ layer, version }) => [layer.id, version]));
  const saved = document.save(known, '/temporary/early', false);
  await new Promise((resolve) => setTimeout(resolve));
  const alphaNow = () => look()[(50 * documentSize.width + 50) * 4 + 3];
  touch(1, 'down', 30, 0);
  touch(1, 'move', 70, 20);
  await expect.poll(alphaNow).toBe(255);
  touch(2, 'down', 150, 100);
  await expect.poll(alphaNow).toBe(0);

  // This needs all layers.
  const looked = view.look({ x: 100, y: 100 }, 1);
  expect(await Promise.race([saved.then(({ layers }) => layers.length), looked])).toBe(17);
  expect((await looked).data[3]).toBe(255);
});

/** Intact, but it can't be decoded. */
function makeStrangePng(): Blob {
  const { buffer } = writePng({ width: 4, height: 3, data: new Uint8ClampedArray(48) });
  return new Blob([
    buffer.slice(0, 33),
    pngChunk('IDAT', new Uint8Array(9)),
    pngChunk('IEND', new Uint8Array()),
  ]);
}

test("an intact file that isn't a picture makes the opening fail, even if nobody listens yet", async () => {
  const path = '/documents/strange.png';
  await writeFile(path, makeStrangePng());
  const { document } = engine.engine.tools;
  await document.create(20, 10);
  const place = { offsetX: 0, offsetY: 0 };
  await document.load(
    [
      { name: '草稿', ...place },
      { name: '坏的', path, ...place },
    ],
    0,
  );
  await expect.poll(() => document.snapshot().catch(() => 'failed')).toBe('failed');
});

const badCalls: readonly (readonly [method: string, argument: unknown, code: string])[] = [
  ['deleteLayers', 'all', 'INVALID_ARGUMENT'],
  ['deleteLayers', [1, 99], 'UNKNOWN_LAYER'],
  ['copyLayer', 99, 'UNKNOWN_LAYER'],
  ['copyLayer', Number.NaN, 'INVALID_ARGUMENT'],
  ['mergeLayer', { srcLayerId: 1, targetLayerId: 1 }, 'INVALID_ARGUMENT'],
  ['moveLayersPosition', { lids: [1], upon: 99 }, 'UNKNOWN_LAYER'],
  ['createLayer', { upon: 99 }, 'UNKNOWN_LAYER'],
  ['createLayerWithImage', { image: new Uint8Array([1, 2, 3]), upon: -1 }, 'INVALID_IMAGE'],
  ['createCachedLayers', [{ name: 'a', imgPath: '/documents/nowhere.png' }], 'MISSING_FILE'],
  ['setLayerProperty', { property: 4, value: 'half', layerId: 1 }, 'INVALID_ARGUMENT'],
  ['setLayerProperty', { property: 99, value: 0, layerId: 1 }, 'INVALID_ARGUMENT'],
  ['getWorkImage', { width: 0, height: 10 }, 'INVALID_ARGUMENT'],
  ['getWorkImage', { width: 1e9, height: 10 }, 'INVALID_ARGUMENT'],
  ['bootstrapAndroidCanvasEnvironment', { width: 9000, height: 10 }, 'INVALID_ARGUMENT'],
  ['syncBrushProperties', { properties: {}, drawMode: 1 }, 'INVALID_ARGUMENT'],
  [
    'syncBrushProperties',
    { properties: { imagePath: '/documents/no.png' }, drawMode: 1, resetImage: true },
    'MISSING_FILE',
  ],
  ['setBrushDrawColor', [1, 2], 'INVALID_ARGUMENT'],
  ['warpOnLayers', { lids: [1], matrix: [1, 2, 3], stage: 2 }, 'INVALID_ARGUMENT'],
  ['startWarpOnLayers', { lids: [99] }, 'UNKNOWN_LAYER'],
  ['copySelectionRegion', { layers: [1], copy: true }, 'NO_SELECTION'],
  ['floodfillAtPoint', { x: 60, y: 60, tolerance: 32, color: [1, 2, 3], lid: 99 }, 'UNKNOWN_LAYER'],
  ['flyAway', undefined, 'MISSING_HANDLER'],
];

test('closing a document deletes its copy, and the next one gets its own', async () => {
  const folderPaths = async () => (await listFolder(folders.temporary)).map(({ path }) => path);
  for (let i = 0; i < 2; i += 1) {
    const others = await folderPaths();
    const layerId = await openTestDocument(engine);
    expect(await engine.engine.tools.document.layerImage(layerId)).toBeUndefined();
    const own = (await folderPaths()).filter((path) => !others.includes(path));
    expect(own).toHaveLength(1);
    await engine.engine.tools.document.close();
    await expect.poll(folderPaths).not.toContain(own[0]);
  }
});

test('invalid calls fail with the right code, change nothing, and the next call works', async () => {
  const { call, ask, draw, events } = engine;
  const layerId = await openTestDocument(engine);
  draw([[50, 50]]);
  await expect.poll(() => events.map(({ type }) => type)).toContain('strokeEnded');
  const before = [await ask('getLayerStackSnapshot'), await ask('getImageOnLayer', { layerId })];
  events.length = 0;
  for (const [method, argument, code] of badCalls) {
    await expect(call(method, argument), method).rejects.toMatchObject({ code });
    expect([await ask('getLayerStackSnapshot'), await ask('getImageOnLayer', { layerId })], method).toEqual(
      before,
    );
  }
  expect(events.map(({ type }) => type)).toEqual(['error']);
  await call('undo');
  expect(await ask('getImageOnLayer', { layerId })).toBeUndefined();
});

test('without a document, calls fail with the right code, and closing twice is fine', async () => {
  const { call, ask } = engine;
  await expect(ask('getLayerStackSnapshot')).rejects.toMatchObject({ code: 'SDK_NOT_READY' });
  await expect(call('undo')).rejects.toMatchObject({ code: 'SDK_NOT_READY' });
  await expect(call('createCachedLayers', [])).rejects.toMatchObject({ code: 'RENDER_NOT_READY' });
  await expect(call('prepareForDrawing')).rejects.toMatchObject({ code: 'PREPARE_NOT_READY' });
  await expect(
    call('syncBrushProperties', { properties: { currentSize: 1 }, drawMode: 1 }),
  ).rejects.toMatchObject({
    code: 'NOT_READY',
    details: { didCreateSDKContext: false },
  });
  await call('destroySDKContext');
  await call('destroySDKContext');
});

test('commands wait for the end of a stroke; if it never ends, they fail and the stroke is kept', async () => {
  const { call, ask, draw, lift, events } = engine;
  const layerId = await openTestDocument(engine);
  draw([[50, 50]], false);
  const copied = call('copyLayer', layerId);
  await new Promise((resolve) => setTimeout(resolve, 100));
  lift();
  await copied;
  const { layers } = (await ask('getLayerStackSnapshot')) as { layers: { imageWidth: number }[] };
  expect(layers.map(({ imageWidth }) => imageWidth > 0)).toEqual([true, true]);

  draw([[90, 50]], false);
  await expect(call('deleteLayers', [layerId])).rejects.toMatchObject({ code: 'STROKE_IN_PROGRESS' });
  events.length = 0;
  lift();
  await expect.poll(() => events.map(({ type }) => type)).toContain('strokeEnded');
  await call('deleteLayers', [layerId]);
});

test('a stroke that waits for earlier calls is drawn even if the page closes meanwhile', async () => {
  const test = openTestEngine();
  await openTestDocument(test);
  const imagePath = '/temporary/head.png';
  await writeFile(imagePath, makeNoise());
  const brush = { properties: { currentSize: 40, imagePath }, drawMode: 1, resetImage: true, isEnded: true };
  const chosen = test.call('syncBrushProperties', brush);
  await new Promise((resolve) => setTimeout(resolve));
  test.draw([[100, 50]], false);
  test.engine.tell('view', 'detach');
  await chosen;
  await test.engine.tools.view.stop();
  const { layers } = await test.engine.tools.document.snapshot();
  expect(layers[0]!.bounds).toBeDefined();
});

test('a finger that still rests on a closed canvas does not count on the next one', async () => {
  const test = openTestEngine();
  const { touch, events } = test;
  await openTestDocument(test);
  touch(1, 'down', 50, 0);
  test.engine.attach(document.body);
  touch(2, 'down', 50, 5000);
  touch(2, 'move', 90, 5020);
  touch(2, 'up', 90, 5040);
  await expect.poll(() => events.map(({ type }) => type)).toContain('strokeEnded');
});

const workers = new Map<string, Worker>();
const RealWorker = globalThis.Worker;

function watchWorkers(): void {
  globalThis.Worker = class extends RealWorker {
    constructor(url: string | URL, options?: WorkerOptions) {
      super(url, options);
      workers.set(options?.name ?? '', this);
    }
  };
}
afterEach(() => {
  globalThis.Worker = RealWorker;
});

test.each(['engine', 'pictures'])(
  'when the worker "%s" crashes, nothing is lost and the next command works',
  async (name) => {
    watchWorkers();
    const test = openTestEngine();
    const { call, ask, draw, events } = test;
    const layerId = await openTestDocument(test);
    draw([[50, 50]]);
    await expect.poll(() => events.map(({ type }) => type)).toContain('strokeEnded');
    await call('copyLayer', layerId);
    const imgPath = '/documents/stored.png';
    await writeFile(imgPath, writePng({ width: 4, height: 3, data: new Uint8ClampedArray(48).fill(200) }));
    const stored = { type: 0, name: '存好的', imgPath, offsetX: 100, offsetY: 40 };
    const [storedId] = (await call('createCachedLayers', [stored])) as [number];
    const look = () =>
      Promise.all([
        ask('getLayerStackSnapshot'),
        ask('getImageOnLayer', { layerId }),
        ask('getImageOnLayer', { layerId: storedId }),
      ]);
    const before = await look();

    workers.get(name)!.terminate();
    await expect(ask('getWorkImage', { width: 200, height: 100 })).rejects.toMatchObject({
      code: 'ENGINE_LOST',
    });
    expect(await look()).toEqual(before);

    events.length = 0;
    await call('switchToLayer', { lid: layerId });
    draw([[150, 50]]);
    await expect.poll(() => events.map(({ type }) => type)).toContain('strokeEnded');
    const image = (await ask('getImageOnLayer', { layerId })) as { readonly width: number };
    expect(image.width).toBeGreaterThan(100);
  },
);

test('nothing is lost after Safari has closed the port between the workers', async () => {
  const { MessageChannel } = globalThis;
  // As if closed: the ends belong to different channels.
  globalThis.MessageChannel = class extends MessageChannel {
    override readonly port2 = new MessageChannel().port2;
  };
  const test = openTestEngine();
  globalThis.MessageChannel = MessageChannel;
  const layerId = await openTestDocument(test);
  test.draw([[50, 50]]);
  await expect.poll(() => test.events.map(({ type }) => type)).toContain('strokeEnded');
  AppEventBus.fire(databaseLost, undefined);
  expect(await test.ask('getImageOnLayer', { layerId })).toHaveProperty('width');
});

test('if both workers crash while layers load, none comes back blank', async () => {
  watchWorkers();
  const path = '/documents/large.png';
  await writeFile(path, makeNoise());
  const { engine, events, draw } = openTestEngine();
  const { document, brush } = engine.tools;
  await document.create(side, side);
  const place = { offsetX: 0, offsetY: 0 };
  const stored = Array.from({ length: 16 }, (_, i) => ({ name: `图层 ${i}`, path, ...place }));
  await document.load([{ name: '草稿', ...place }, ...stored], 0);
  await document.start();
  await brush.choose({ properties: { currentSize: 40 }, erases: false, hasNewImages: true });

  workers.get('pictures')!.terminate();
  await expect(engine.pictures.png.readFile(path)).rejects.toMatchObject({ code: 'ENGINE_LOST' });
  draw([[50, 50]]);
  await expect.poll(() => events.map(({ type }) => type)).toContain('strokeEnded');
  workers.get('engine')!.terminate();
  await expect.poll(() => events.map(({ type }) => type)).toContain('renderInvalidated');
  // The document may be lost, but then nobody can save it.
  const snapshot = await document.snapshot().catch(() => undefined);
  for (const { bounds } of snapshot?.layers.slice(1) ?? []) expect(bounds).toBeDefined();
});

test('if the engine crashes while a canvas opens, the next try shows all layers', async () => {
  watchWorkers();
  const { engine, events, look } = openTestEngine();
  const { document, layers } = engine.tools;
  const { width, height } = documentSize;
  const path = '/documents/red.png';
  const words = new Uint32Array(width * height).fill(0xff0000ff);
  await writeFile(path, writePng({ width, height, data: new Uint8ClampedArray(words.buffer) }));
  await document.create(width, height);
  await layers.setBackground({ color: [0, 255, 0] }, 'none');
  // Both workers have started now: an earlier crash would go unnoticed.
  await document.workImage(20, 10);
  workers.get('engine')!.terminate();
  await expect.poll(() => events.map(({ type }) => type)).toContain('renderInvalidated');
  const place = { offsetX: 0, offsetY: 0 };
  await document.load(
    [
      { name: '1', path, ...place },
      { name: '2', ...place },
    ],
    1,
  );
  await document.start();
  const middle = (50 * width + 100) * 4;
  await expect.poll(() => [...look().subarray(middle, middle + 4)]).toEqual([255, 0, 0, 255]);
});

test.each([
  ['deleted', removeFile],
  ['unreadable', (path: string) => writeFile(path, makeStrangePng())],
] as const)('a layer is still complete if its file was %s after opening', async (_, spoil) => {
  const test = openTestEngine();
  await openTestDocument(test);
  const imgPath = '/documents/stored.png';
  const data = new Uint8ClampedArray(60 * 20 * 4).fill(200);
  await writeFile(imgPath, writePng({ width: 60, height: 20, data }));
  const layer = { type: 0, name: '存好的', imgPath, offsetX: 100, offsetY: 40 };
  const ids = (await test.call('createCachedLayers', [layer, layer])) as [number, number];
  await spoil(imgPath);
  // Draw on one of the two first.
  await test.call('switchToLayer', { lid: ids[0] });
  test.draw([[110, 50]]);
  await expect.poll(() => test.events.map(({ type }) => type)).toContain('strokeEnded');
  for (const id of ids) {
    expect(await test.ask('getImageOnLayer', { layerId: id })).toMatchObject({ width: 60, height: 20 });
  }
});

test('if both workers crash at once, the app is told, and can open another document', async () => {
  watchWorkers();
  const test = openTestEngine();
  await openTestDocument(test);
  // Both workers have started now: an earlier crash would go unnoticed.
  await test.ask('getWorkImage', { width: 20, height: 10 });
  test.events.length = 0;
  for (const worker of workers.values()) worker.terminate();
  await expect
    .poll(() => test.events.find(({ type }) => type === 'error')?.data)
    .toEqual({ code: 'DOCUMENT_RESTORE_FAILED' });
  expect(await test.call('getCanvasSurfaceDiagnostics')).toMatchObject({ didCreateSDKContext: false });
  await openTestDocument(test);
  test.draw([[50, 50]]);
  await expect.poll(() => test.events.map(({ type }) => type)).toContain('strokeEnded');
});

test('a worker whose code fails to load is restarted', async () => {
  let isFirst = true;
  globalThis.Worker = class extends RealWorker {
    constructor(url: string | URL, options?: WorkerOptions) {
      super(isFirst ? '/nowhere.js' : url, options);
      isFirst = false;
    }
  };
  const test = openTestEngine();
  await expect.poll(() => openTestDocument(test)).toBeGreaterThan(0);
});
