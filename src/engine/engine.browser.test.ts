/*
 * Runs the canvas controller and the SDK channels against the browser host, with a real element
 * and real mouse input. A test shows a view, opens a document of 200 × 100 pixels where it needs
 * one, sends commands, and then checks pixels, layer order or errors. Notices from the controller
 * gather in one shared list, which is polled because strokes and taps end in their own time.
 * Controller, view and document are new for each test, while the host and the element serve them
 * all.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { connectBrowserHost } from '../../host/browser.ts';
import { readPng, writePng } from '../core/pixels/png.ts';
import { AppEventBus } from '../core/events.ts';
import { writeFile } from '../core/files.ts';
import { platformViews } from '../core/host/platformViews.ts';
import { NativeCanvasController } from './controller.ts';
import type { CachedLayer } from '../core/host/engine/legacy.ts';
import type { EngineNotice } from '../core/host/engine/notices.ts';
import { LegacySdkChannel as sdk } from './legacy.ts';
import { CanvasTransformChannel as view } from './viewport.ts';

const width = 200;
const height = 100;
const red = [200, 100, 50] as const;
const brush = {
  properties: { currentSize: 10, ctrPressSize: 0, ctrPressFlow: 0 },
  drawMode: 1 as const,
  resetImage: true,
  isEnded: true,
};

let element: HTMLElement;
/**
 * The teardown disposes of the view shown last, so a test that shows a second one has to dispose
 * of the first itself.
 */
let viewId = 0;
let canvas: NativeCanvasController;
const notices: EngineNotice[] = [];

const layer = (name: string, more: Partial<CachedLayer> = {}): CachedLayer => ({
  name,
  alpha: 1,
  blendMode: 0,
  offsetX: 0,
  offsetY: 0,
  isHidden: false,
  isLocked: false,
  isAlphaLocked: false,
  isClipmask: false,
  ...more,
});

async function showView(): Promise<void> {
  viewId = await platformViews.call('create', { type: 'CanvasView', element, creationParams: {} });
  canvas.attach(viewId);
}

/**
 * Ids come back in the order of the layers given, bottom layer first, whereas snapshots list the
 * top layer first. The layers are sent once the environment has its size, and before the engine
 * hears that preparation is done.
 */
async function openDocument(...layers: readonly CachedLayer[]): Promise<readonly number[]> {
  await sdk.bootstrapAndroidCanvasEnvironment(width, height);
  const ids = await sdk.createCachedLayers(layers);
  await sdk.notifyPrepareDone();
  return ids!;
}

type Place = readonly [x: number, y: number];

/** Drags the mouse between two places of the document. Its pixels match the page's at this size. */
async function draw(from: Place, to: Place): Promise<void> {
  // The document lies in the middle of the 300 × 200 element, so the margins are (300 - 200) / 2 =
  // 50 and (200 - 100) / 2 = 50. Document place (100, 50) is (150, 100) in the element.
  const place = ([x, y]: Place) => ({ x: x + 50, y: y + 50 });
  const target = page.elementLocator(element);
  await userEvent.dragAndDrop(target, target, { sourcePosition: place(from), targetPosition: place(to) });
}

/**
 * A notice that came earlier in the same test counts too, so this can't be used to wait for a
 * second one of the same type.
 */
async function heard(type: EngineNotice['type']): Promise<void> {
  await expect.poll(() => notices.map((notice) => notice.type)).toContain(type);
}

/**
 * Reads the latest count without waiting, so wait for the end of the stroke first. Undefined until
 * a count has been reported.
 */
function stepsToUndo(): number | undefined {
  const last = notices.findLast((notice) => notice.type === 'undoRedoChanged');
  return last?.data.undoSize;
}

async function colorAt(x: number, y: number): Promise<readonly number[]> {
  // The image is requested at document size, so document places index it directly: (140, 50)
  // starts at byte (50 * 200 + 140) * 4 = 40560.
  const { data } = readPng((await canvas.getWorkImage(width, height))!)!;
  return Array.from(data.subarray((y * width + x) * 4, (y * width + x) * 4 + 4));
}

beforeAll(() => {
  connectBrowserHost();
  element = document.createElement('div');
  element.style.cssText = 'width: 300px; height: 200px';
  document.body.append(element);
});

beforeEach(() => {
  notices.length = 0;
  canvas = new NativeCanvasController();
  AppEventBus.listen(canvas.notices, (notice) => notices.push(notice));
  // Vitest runs the returned function after the test, even a failed one, so no document is left
  // open for the next.
  return async () => {
    canvas.dispose();
    await platformViews.call('dispose', viewId);
    await sdk.destroySDKContext();
  };
});

afterAll(() => element.remove());

test('a stroke lands on its layer, and all pixels can be read back', async () => {
  // The values repeat after 251 bytes and a row has 80, so all ten rows differ and a flipped or
  // shifted picture would fail. Full alpha keeps the colours exact even where a canvas
  // premultiplies them.
  const data = Uint8ClampedArray.from({ length: 20 * 10 * 4 }, (_, i) => (i % 4 === 3 ? 255 : i % 251));
  await writeFile('/documents/stored.png', writePng({ width: 20, height: 10, data }));
  await showView();
  const [bottom, top] = (await openDocument(
    layer('底色'),
    layer('草稿', { offsetX: 30, offsetY: 15, imgPath: '/documents/stored.png' }),
  )) as [number, number];

  const stored = await canvas.getImageOnLayer(top);
  // Both offsets use the lower edge: 15 pixels up and 10 high means rows 75 to 84 from the top.
  expect(stored).toMatchObject({ offsetX: 30, offsetY: 15, documentHeight: height });
  expect(readPng(stored!.image)).toEqual({ width: 20, height: 10, data });
  expect(await canvas.getImageOnLayer(bottom)).toBeUndefined();

  await sdk.switchToLayer(bottom);
  await canvas.applyBrush(brush);
  await canvas.setBrushColor(red);
  await draw([100, 50], [180, 50]);
  await heard('strokeEnded');
  // The stroke is the only step, as neither opening the document nor switching layers adds one.
  expect(stepsToUndo()).toBe(1);
  expect(await colorAt(140, 50)).toEqual([200, 100, 50, 255]);
  // This is 20 pixels below the middle of a stroke with brush size 10, so the white background
  // shows.
  expect(await colorAt(140, 70)).toEqual([255, 255, 255, 255]);
  const drawn = await canvas.getImageOnLayer(bottom);

  await sdk.undo();
  expect(await canvas.getImageOnLayer(bottom)).toBeUndefined();
  await sdk.redo();
  expect(await canvas.getImageOnLayer(bottom)).toEqual(drawn);
});

test('layers are created, ordered, merged and deleted, and keep their ids', async () => {
  await showView();
  const [first] = (await openDocument(layer('图层 1'))) as [number];
  // Both commands wait for the same kind of notice at once, so this also checks that each gets its
  // own id.
  const [second, copy] = await Promise.all([sdk.createLayer(first), sdk.copyLayer(first)]);
  const third = await canvas.createLayerWithImage(
    writePng({ width, height, data: new Uint8ClampedArray(width * height * 4).fill(255) }),
    width,
    height,
    second,
  );
  const order = async () => (await canvas.getLayerStackSnapshot()).layers.map(({ layerId }) => layerId);
  // Each new layer goes directly above its target: the copy slips in between `first` and `second`,
  // and `third` lands on top.
  expect(await order()).toEqual([third, second, copy, first]);

  await sdk.moveLayersPosition([third], first);
  await canvas.deleteLayers([copy]);
  expect(await order()).toEqual([second, third, first]);
  await sdk.setLayerProperty(third, 'opacity', 0.5);
  await canvas.setLayerName(first, '底色');
  // The lower layer survives a merge with its id and name, and becomes the selected one.
  expect(await canvas.mergeLayerDown(third, first)).toBe(first);
  const { layers, selectedLayerId } = await canvas.getLayerStackSnapshot();
  expect(layers).toMatchObject([{ layerId: second }, { layerId: first, name: '底色', imageWidth: width }]);
  expect(selectedLayerId).toBe(first);

  await expect(sdk.switchToLayer(99)).rejects.toMatchObject({ code: expect.any(String) });
  await expect(sdk.copyLayer(99)).rejects.toMatchObject({ code: expect.any(String) });
  // The failed copy must not catch the notice meant for this command. The new id is also higher
  // than that of the merged layer, so ids aren't used twice.
  expect(await sdk.createLayer()).toBeGreaterThan(third);
});

test('paint stays inside the selection, and selected pixels can be extracted and moved', async () => {
  await showView();
  const [paper] = (await openDocument(layer('图层 1'))) as [number];
  await sdk.startSelectionRegion();
  // The corners are given in reverse on purpose; the region is still left 20, top 40, 40 wide and
  // 40 high.
  await sdk.rectangleSelectionRegion({ x1: 60, y1: 80, x2: 20, y2: 40 }, 'replace');
  await heard('selectionChanged');
  // The fill takes a place in the view, not in the document, hence the margin of 50. It starts at
  // (30, 50), inside the selection.
  await sdk.floodfillAtPoint(50 + 30, 50 + 50, red, {
    tolerance: 32,
    extension: 0,
    lid: -1,
    cross: false,
  });
  // The region ends at 80 from the top, so its offset from the lower edge is 100 - 80 = 20.
  const filled = { offsetX: 20, offsetY: 20, width: 40, height: 40 };
  expect(await canvas.getImageOnLayer(paper)).toMatchObject(filled);

  const part = await sdk.copySelectionRegion(paper, true);
  await sdk.clearSelectionRegion([paper]);
  // Warp bounds count from the top, so the same rectangle has 40 here and 20 in the readout.
  expect(await sdk.startWarpOnLayers([part])).toEqual([20, 40, 40, 40]);
  // Column by column, with the shift of 100 right and 10 down in the last column. It is sent twice
  // but moves the pixels once, so each matrix describes the whole move since the start.
  const moved = [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 100, 10, 0, 1];
  await sdk.warpOnLayers([part], moved, 'begin');
  await sdk.warpOnLayers([part], moved, 'end');
  await sdk.stopWarpOnLayers([part], true);
  // Moving down by 10 lowers the distance to the lower edge from 20 to 10.
  expect(await canvas.getImageOnLayer(part)).toMatchObject({ ...filled, offsetX: 120, offsetY: 10 });
  expect(await colorAt(150, 80)).toEqual([200, 100, 50, 255]);
});

test('all handlers hear of a new picture, even if one fails; a disabled view draws nothing', async () => {
  // Added first, so that its error would keep the second handler from being called if it weren't
  // caught.
  const stopFailing = view.addHandler({
    onCanvasPresent: () => {
      throw new Error('Not now');
    },
  });
  let pictures = 0;
  const stop = view.addHandler({ onCanvasPresent: () => (pictures += 1) });
  await showView();
  await openDocument(layer('图层 1'));
  await expect.poll(() => pictures).toBeGreaterThan(0);
  await canvas.applyBrush(brush);
  await view.setDrawingEnabled(false);
  await draw([100, 50], [120, 50]);
  await view.setDrawingEnabled(true);
  // The second drag gives a notice to wait for. One undo step then shows that the first drag drew
  // nothing.
  await draw([100, 50], [120, 50]);
  await heard('strokeEnded');
  expect(stepsToUndo()).toBe(1);
  stopFailing();
  stop();
});

test('taps close panels instead of drawing while that is enabled, also in a later view', async () => {
  // Set before any view exists, so the controller has to remember it for the view attached later.
  await canvas.setPanelDismissGestureEnabled(true);
  await showView();
  await openDocument(layer('图层 1'));
  await userEvent.click(element);
  await heard('canvasTapped');
  await canvas.setPanelDismissGestureEnabled(false);
  // At the same place it would be a double tap.
  await userEvent.click(element, { position: { x: 80, y: 80 } });
  await heard('strokeEnded');
  // Only the second click drew; the first one closed panels and left no step.
  expect(stepsToUndo()).toBe(1);
});

test('commands wait for a lost document or view, and run when it is back', async () => {
  const warnings = vi.spyOn(console, 'warn');
  await showView();
  await openDocument(layer('图层 1'));
  await canvas.waitUntilReady();
  // This call reaches the engine just after it has closed the document.
  const image = canvas.getWorkImage(width, height);
  await sdk.destroySDKContext();
  // Asked for while no document is open, so it has to be answered from the next one.
  const snapshot = canvas.getLayerStackSnapshot();
  await openDocument(layer('甲'), layer('乙'));
  expect(readPng((await image)!)).toMatchObject({ width, height });
  expect((await snapshot).layers.map(({ name }) => name)).toEqual(['乙', '甲']);
  expect(warnings.mock.calls.join('\n')).toContain('可重试错误 code=SDK_NOT_READY');

  await platformViews.call('dispose', viewId);
  await heard('destroyed');
  // The document outlives its view. Id 1 is its bottom layer, which is last in the snapshot below.
  const renamed = canvas.setLayerName(1, '丙');
  await showView();
  await renamed;
  expect((await canvas.getLayerStackSnapshot()).layers.map(({ name }) => name)).toEqual(['乙', '丙']);
});

test('a wait ends at its time-out, or when its canvas is disposed of', async () => {
  await expect(canvas.waitUntilReady(30)).rejects.toThrow('画布 PlatformView 未挂载，无法进入 ready');
  await expect(canvas.deleteLayers([1])).rejects.toThrow('画布 PlatformView 未挂载，无法执行命令');
  await showView();
  // A view is attached by now but no document is open, so the wait fails for another reason than
  // above.
  await expect(canvas.waitUntilReady(0)).rejects.toThrow('画布 waitUntilReady 超时 viewId=');
  const waiting = canvas.waitUntilReady();
  const command = canvas.deleteLayers([1]);
  const start = performance.now();
  canvas.dispose();
  await expect(waiting).rejects.toThrow('画布控制器已释放');
  await expect(command).rejects.toThrow('画布控制器已释放');
  // So short a time shows that disposal itself ended both waits, not their time-outs.
  expect(performance.now() - start).toBeLessThan(100);
  await expect(canvas.deleteLayers([1])).rejects.toThrow('画布控制器已释放，无法执行命令');
});
