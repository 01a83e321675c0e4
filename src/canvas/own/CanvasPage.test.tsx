import { beforeEach, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import {
  at,
  button,
  canDraw,
  places,
  pull,
  reopen,
  swipe,
  type Place,
} from '../../../host/drawingPage/testPage.tsx';
import { drawingEngine } from '../../../host/drawing.ts';
import { fileExists, listFolder, resolveStoredPath } from '../../core/files.ts';
import { device } from '../../core/host/device.ts';
import { app, HostError } from '../../core/host/channel.ts';
import { pages } from '../../core/navigation.ts';
import { NativeCanvasController } from '../../engine/controller.ts';
import { LegacySdkChannel } from '../../engine/legacy.ts';
import { CanvasTransformChannel } from '../../engine/viewport.ts';
import { AppScreen } from '../../ui/AppScreen.tsx';
import { touch } from '../../ui/testTouch.ts';
import { createCanvasDocument, deleteCanvas, lockCanvas } from '../documents/canvasLifecycle.ts';
import { previewPathOf } from '../documents/picture/preview.ts';
import { saveCheckpoint } from '../documents/save.ts';
import { backupFolderOf, CanvasBackupService } from '../documents/snapshots.ts';
import { clearDevice, pictureFile, spoilFile } from '../documents/testCanvas.ts';
import { unfinishedWork } from '../documents/unfinished.ts';
import { closeOpenCanvas } from '../opening/engineLock.ts';
import { loadCanvasLayers } from '../layers/layerStore.ts';
import { CanvasPage } from './CanvasPage.tsx';

const size = { width: 300, height: 400 };
let canvasId: string;
let secondId: string;

beforeEach(async () => {
  await clearDevice();
  canvasId = (await createCanvasDocument({ name: '画布', source: 'test', ...size })).id;
  secondId = (await createCanvasDocument({ name: '画布 2', source: 'test', ...size })).id;
  pages.replaceAll({ content: null }, '/');
  await render(<AppScreen />);
});

/** Opens a canvas. Resolves to a function that leaves it. */
async function open(place: Place, id = canvasId): Promise<() => Promise<void>> {
  // The last page may still be closing.
  await expect.element(button('图层')).not.toBeInTheDocument();
  const leaving = reopen(place, id);
  await canDraw();
  return async () => {
    await button('返回').click();
    await leaving;
    await expect.element(button('图层')).not.toBeInTheDocument();
  };
}

const isDrawnOn = async (id: string) => (await loadCanvasLayers(id))!.layers[0]!.imagePath !== undefined;

/** Includes properties that the app's own page can't change, but must show. */
async function paintLayers(): Promise<void> {
  const looks = [
    { color: 'green' },
    { color: 'red', blendType: 1, alpha: 0.7 },
    { color: 'blue', clipMask: true, isAlphaLocked: true },
  ];
  const dirtyLayers = [];
  const layerStack = [];
  for (const [i, { color, ...look }] of looks.entries()) {
    const layerId = i + 1;
    const imagePath = await pictureFile(color, 200, 200);
    dirtyLayers.push({ layerId, imagePath, offsetX: i * 40, offsetY: i * 60 });
    layerStack.unshift({ layerId, name: color, imageWidth: 200, imageHeight: 200, ...look });
  }
  const background = { r: 1, g: 0.9, b: 0.7 };
  const saved = await saveCheckpoint({ canvasId, dirtyLayers, layerStack, background });
  expect(saved).toMatchObject({ saved: true });
}

test('both pages show the same picture and layers, whichever has saved them', async () => {
  await paintLayers();
  const { document: work } = (await drawingEngine()).tools;
  const looks = async () => {
    const { layers, background } = (await loadCanvasLayers(canvasId))!;
    const names = [
      'id',
      'name',
      'opacity',
      'blendType',
      'clipMask',
      'isAlphaLocked',
      'backgroundColor',
    ] as const;
    return [background!, ...layers].map((layer) => names.map((name) => layer[name]));
  };
  const stored = await looks();
  let last: Uint8Array | undefined;
  for (const [i, place] of [...places, ...places].entries()) {
    const leave = await open(place);
    const shown = await work.workImage(size.width, size.height);
    if (last) expect(shown).toEqual(last);
    await swipe(at(100, 160 + i * 20), at(220, 170 + i * 20));
    await expect.element(button('撤销')).toBeEnabled();
    last = await work.workImage(size.width, size.height);
    expect(last).not.toEqual(shown);
    await leave();
    expect(await looks()).toEqual(stored);
  }
});

test.for(places)('a layer with some wrong bytes is repaired from the backup, %s', async (place) => {
  await paintLayers();
  await CanvasBackupService.requestBackupSnapshot(canvasId);
  await spoilFile(resolveStoredPath((await loadCanvasLayers(canvasId))!.layers[1]!.imagePath!));
  const leave = await open(place);
  await expect.element(page.getByText('图层“red”的画面已损坏，已从备份恢复')).toBeVisible();
  await button('确认').click();
  await leave();
  await (
    await open(place)
  )();
});

test("an empty answer from the host's engine never replaces a layer, and a missing preview prevents no save", async () => {
  const readLayer = vi.spyOn(NativeCanvasController.prototype, 'getImageOnLayer');
  const readWork = vi.spyOn(NativeCanvasController.prototype, 'getWorkImage').mockResolvedValue(undefined);
  const leave = await open('own');
  readLayer.mockResolvedValueOnce(undefined);
  await swipe(at(100, 160), at(220, 170));
  await leave();
  const [layer] = (await loadCanvasLayers(canvasId))!.layers;
  expect(layer!.imageWidth).toBeGreaterThan(100);
  await expect.poll(() => fileExists(previewPathOf(canvasId))).toBe(true);
  readLayer.mockRestore();
  readWork.mockRestore();
});

test("the app's own page saves and closes its canvas when another one opens, and at sign-out", async () => {
  await open('own');
  const first = pages.top!;
  await swipe(at(100, 160), at(220, 170));
  const leaving = reopen('host', secondId);
  await expect.poll(() => pages.top!.id).toBeGreaterThan(first.id);
  expect(await isDrawnOn(canvasId)).toBe(true);
  await closeOpenCanvas();
  await leaving;
  expect(await isDrawnOn(secondId)).toBe(false);

  await open('own', secondId);
  await swipe(at(100, 160), at(220, 170));
  await closeOpenCanvas();
  expect(await isDrawnOn(secondId)).toBe(true);
});

test.for(places)(
  'a sitting ends with one new backup, or with none if nothing has changed, %s',
  async (place) => {
    const backups = async () => {
      await expect.poll(unfinishedWork, { timeout: 20_000 }).toEqual([]);
      return (await listFolder(backupFolderOf(canvasId))).length;
    };
    let leave = await open(place);
    await swipe(at(100, 160), at(220, 170));
    await leave();
    expect(await backups()).toBe(1);
    leave = await open(place);
    await leave();
    await CanvasBackupService.backUp(canvasId);
    expect(await backups()).toBe(1);
  },
);

test.for(places)('an unfinished stroke is saved at sign-out, %s', async (place) => {
  await open(place);
  await pull(at(100, 160), at(160, 165));
  await closeOpenCanvas();
  expect(await isDrawnOn(canvasId)).toBe(true);
  await touch('touchEnd');
});

test.for(places)('an unfinished stroke is saved when the page is hidden, %s', async (place) => {
  await open(place);
  await pull(at(100, 160), at(160, 165));
  const visibility = vi.spyOn(document, 'visibilityState', 'get').mockReturnValue('hidden');
  document.dispatchEvent(new Event('visibilitychange'));
  await expect.poll(() => isDrawnOn(canvasId)).toBe(true);
  visibility.mockRestore();
  await touch('touchEnd');
  await closeOpenCanvas();
});

test.for(places)(
  'a canvas accepts no strokes while it opens, since they would not be saved, %s',
  async (place) => {
    const leaving = reopen(place, canvasId);
    const takesStrokes = () => document.elementFromPoint(...at(150, 200))?.matches('canvas') ?? false;
    while (!button('图层').query()) {
      expect(takesStrokes()).toBe(false);
      await new Promise(requestAnimationFrame);
    }
    await expect.poll(takesStrokes).toBe(true);
    await closeOpenCanvas();
    await leaving;
  },
);

test('after the host has recreated the view, people can go on drawing; if that fails, the canvas closes', async () => {
  await open('own');
  const lostView = new HostError('PREPARE_NOT_READY', 'The view is not there yet');
  const prepare = vi.spyOn(LegacySdkChannel, 'prepareForDrawing').mockRejectedValueOnce(lostView);
  const comeBack = () => app.receive('canvas_transform', 'onSurfaceLifecycle', { stage: 'created' });
  await comeBack();
  await expect.poll(() => prepare.mock.settledResults.at(-1)?.type).toBe('fulfilled');
  await swipe(at(100, 160), at(220, 170));
  await expect.element(button('撤销')).toBeEnabled();

  // The engine still has the layers, so the user isn't told.
  const { length } = prepare.mock.calls;
  const failure = { type: 'error', data: { code: 'DOCUMENT_RESTORE_FAILED' } };
  await app.receive('new_zenva_plugin/events', 'event', failure);
  await expect.poll(() => prepare.mock.calls.length).toBe(length + 1);
  await expect.element(page.getByText('画布意外中断')).not.toBeInTheDocument();

  prepare.mockRejectedValue(lostView);
  await comeBack();
  await expect.element(page.getByText('画布意外中断')).toBeVisible();
  await closeOpenCanvas();
  expect(await isDrawnOn(canvasId)).toBe(true);
  prepare.mockRestore();
});

test('the engine is told about each stage of a transform, and drawing is disabled meanwhile', async () => {
  const leave = await open('own');
  await swipe(at(100, 160), at(220, 170));
  const drag = vi.spyOn(LegacySdkChannel, 'warpOnLayers');
  const drawing = vi.spyOn(CanvasTransformChannel, 'setDrawingEnabled');
  await button('变换').click();
  await expect.element(button('完成')).toBeVisible();
  expect(drawing.mock.lastCall).toEqual([false]);
  await swipe(at(160, 165), at(160, 205));
  await expect.poll(() => drag.mock.lastCall?.[2]).toBe('end');
  const stages = drag.mock.calls.map(([, , stage]) => stage);
  expect(stages[0]).toBe('begin');
  expect(new Set(stages.slice(1, -1))).toEqual(new Set(['move']));
  await button('完成').click();
  await expect.poll(() => drawing.mock.lastCall).toEqual([true]);
  await leave();
  drag.mockRestore();
  drawing.mockRestore();
});

test('the screen is locked to landscape only while a canvas is open', async () => {
  const calls = vi.spyOn(device, 'call');
  const asked = () => calls.mock.calls.findLast(([method]) => method === 'setPreferredOrientations')?.[1];
  const leave = await open('own');
  expect(asked()).toEqual(['landscapeLeft', 'landscapeRight']);
  await leave();
  await expect.poll(asked).toContain('portraitUp');
  calls.mockRestore();
});

test("a link to a canvas that can't be opened says why", async () => {
  const cannotOpen = async (id: string, reason: string) => {
    pages.push({ content: <CanvasPage canvasId={id} />, isStill: true });
    await expect.element(page.getByText(reason)).toBeVisible();
    await button('返回').last().click();
    await expect.element(page.getByText(reason)).not.toBeInTheDocument();
  };
  await cannotOpen('../../u7_1', '这个地址里没有画布');
  await cannotOpen('u8_1798652392503800', '另一个账号');
  const release = await lockCanvas(canvasId);
  await cannotOpen(canvasId, '正在另一个页面中打开');
  await release!();
  await deleteCanvas(canvasId);
  await cannotOpen(canvasId, '这台设备上没有这张画布');

  const leave = await open('host', secondId);
  await swipe(at(100, 160), at(220, 170));
  await expect.element(button('撤销')).toBeEnabled();
  await cannotOpen(secondId, '还有一张画布开着');
  await leave();
  expect(await isDrawnOn(secondId)).toBe(true);
});
