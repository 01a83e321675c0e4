import { beforeEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { connectBrowserHost } from '../../../host/browser.ts';
import { drawingEngine } from '../../../host/drawing.ts';
import { deskTools } from '../../app/deskTools.ts';
import { pageAnswers } from '../../app/pageAnswers.ts';
import { connectDrawingPage } from '../../core/drawing/pageMessages.ts';
import { drawingPage } from '../../core/host/drawingPage.ts';
import { readBytes, resolveStoredPath } from '../../core/files.ts';
import { AppLogger } from '../../core/log.ts';
import { pages } from '../../core/navigation.ts';
import { readPng } from '../../core/pixels/png.ts';
import type { Layer } from '../../core/pixels/stack.ts';
import { AppScreen } from '../../ui/AppScreen.tsx';
import { createCanvasDocument, deleteCanvas, lockCanvas } from '../documents/canvasLifecycle.ts';
import { CanvasStorage } from '../documents/canvasList.ts';
import { loadCanvasLayers } from '../layers/layerStore.ts';
import '../../ui/theme.css';
import { openNativeCanvas } from './nativeLaunch.ts';
import { closeOpenCanvas } from './engineLock.ts';

const size = { width: 300, height: 400 };
let canvasId: string;

connectBrowserHost(async () => deskTools);
connectDrawingPage(async () => pageAnswers);

beforeEach(async () => {
  CanvasStorage.bindAccount(7);
  canvasId = (await createCanvasDocument({ name: '画布', source: 'test', ...size })).id;
  pages.replaceAll({ content: null }, '/');
  await render(<AppScreen />);
  // The last test's page may still be closing.
  await expect.element(layers).not.toBeInTheDocument();
});

const layers = page.getByRole('button', { name: '图层' });
/** Slow for the first canvas, which loads the whole engine. */
const isReady = () => expect.element(layers, { timeout: 60_000 }).toBeVisible();

async function draw(): Promise<void> {
  const view = (await vi.waitUntil(() => document.querySelector('canvas'), 10_000)).parentElement!;
  const at = (x: number, y: number) => ({ x: innerWidth * x, y: innerHeight * y });
  await userEvent.dragAndDrop(view, view, { sourcePosition: at(0.4, 0.4), targetPosition: at(0.7, 0.5) });
}

/** The only layer's picture in the engine. */
async function shown() {
  const { document: work } = (await drawingEngine()).tools;
  const picture = await work.layerImage((await work.snapshot()).activeId);
  return picture && readPng(picture.image);
}

/** The only layer's picture on the device. */
async function stored(id = canvasId) {
  const path = (await loadCanvasLayers(id))!.layers[0]!.imagePath;
  const bytes = path && (await readBytes(resolveStoredPath(path)));
  return bytes ? readPng(bytes) : undefined;
}

test('a drawing is in the list, and still there when its canvas is reopened', async () => {
  const leaving = openNativeCanvas(canvasId, size);
  await isReady();
  await draw();
  await expect.poll(shown).toBeDefined();
  const drawn = await shown();
  await page.getByRole('button', { name: '返回' }).click();
  expect(await leaving).toMatchObject({ saved: true, previewPath: expect.any(String) });
  expect(await CanvasStorage.findCanvasById(canvasId)).toMatchObject({
    previewImagePath: expect.any(String),
  });

  await expect.element(layers).not.toBeInTheDocument();
  const leavingAgain = openNativeCanvas(canvasId, size);
  await isReady();
  expect(await shown()).toEqual(drawn);
  await drawingPage.call('closeNativeNewCanvas');
  await leavingAgain;
});

test('a layer looks the same when its canvas is reopened', async () => {
  // A new property of layers has to be added here, and then to everything between the engine and the records.
  const look: Omit<Layer, 'id' | 'surface'> = {
    name: '线稿',
    opacity: 0.5,
    isHidden: true,
    isLocked: true,
    isAlphaLocked: true,
    isClipped: true,
    blend: 2,
    isAiGenerated: true,
  };
  const leaving = openNativeCanvas(canvasId, size);
  await isReady();
  const { document: work } = (await drawingEngine()).tools;
  await work.load([{ ...look, offsetX: 0, offsetY: 0 }]);
  await page.getByRole('button', { name: '返回' }).click();
  expect(await leaving).toMatchObject({ saved: true });

  await expect.element(layers).not.toBeInTheDocument();
  const leavingAgain = openNativeCanvas(canvasId, size);
  await isReady();
  expect((await work.snapshot()).layers.at(-1)!.layer).toMatchObject(look);
  await drawingPage.call('closeNativeNewCanvas');
  await leavingAgain;
});

test('signing out saves what was drawn a moment ago', async () => {
  const leaving = openNativeCanvas(canvasId, size);
  await isReady();
  await draw();
  await drawingPage.call('closeNativeNewCanvas');
  expect(await stored()).toBeDefined();
  expect(await leaving).toMatchObject({ saved: true });
});

test('opening a second canvas first saves and closes the first one', async () => {
  const leaving = openNativeCanvas(canvasId, size);
  await isReady();
  await draw();
  await expect.poll(shown).toBeDefined();
  const drawn = await shown();
  const second = await createCanvasDocument({ name: '画布 2', source: 'test', ...size });
  const leavingSecond = openNativeCanvas(second.id, size);
  expect(await leaving).toMatchObject({ saved: true });
  expect(await stored()).toEqual(drawn);
  await isReady();
  await expect.poll(shown).toBeUndefined();
  await drawingPage.call('closeNativeNewCanvas');
  await leavingSecond;
  expect(await stored()).toEqual(drawn);
});

test('a closing canvas never saves the pixels of the next one', async () => {
  const second = await createCanvasDocument({ name: '画布 2', source: 'test', ...size });
  const leaving = openNativeCanvas(canvasId, size);
  await isReady();
  // Wait until everything is saved: only then would the old page save at once.
  await expect
    .poll(async () => (await CanvasStorage.findCanvasById(canvasId))?.previewImagePath, { timeout: 10_000 })
    .toBeDefined();
  await page.getByRole('button', { name: '返回' }).click();
  await leaving;
  const logError = vi.spyOn(AppLogger, 'error');
  const closing = layers.query();
  const leavingSecond = openNativeCanvas(second.id, size);
  await expect.poll(() => closing?.isConnected).not.toBe(true);
  await isReady();
  await draw();
  await expect.poll(() => stored(second.id)).toBeDefined();
  await drawingPage.call('closeNativeNewCanvas');
  await leavingSecond;
  expect(logError).not.toHaveBeenCalled();
});

test('another canvas can open right after one was left while opening', async () => {
  const second = await createCanvasDocument({ name: '画布 2', source: 'test', ...size });
  const stop = pages.subscribe(() => {
    stop();
    queueMicrotask(() => pages.top!.close());
  });
  expect(await openNativeCanvas(canvasId, size)).toEqual({ saved: false });
  const leaving = openNativeCanvas(second.id, size);
  await isReady();
  await draw();
  await expect.poll(shown).toBeDefined();
  await drawingPage.call('closeNativeNewCanvas');
  expect(await leaving).toMatchObject({ saved: true });
  expect(await stored()).toBeUndefined();
  expect(await stored(second.id)).toBeDefined();
});

test("a canvas that is still opening at sign-out doesn't open", async () => {
  let closing: Promise<void> | undefined;
  connectDrawingPage(async () => {
    closing = closeOpenCanvas();
    return pageAnswers;
  });
  expect(await openNativeCanvas(canvasId, size)).toEqual({ saved: false });
  await closing;
  connectDrawingPage(async () => pageAnswers);
});

test("a canvas can't open in two tabs", async () => {
  const release = await lockCanvas(canvasId);
  expect(await openNativeCanvas(canvasId, size)).toMatchObject({
    problem: expect.stringContaining('另一个页面'),
  });
  await release!();
});

test("a canvas that another tab has deleted doesn't open", async () => {
  await deleteCanvas(canvasId);
  expect(await openNativeCanvas(canvasId, size)).toEqual({ problem: '该画布已被删除' });
  expect(await loadCanvasLayers(canvasId)).toBeUndefined();
});
