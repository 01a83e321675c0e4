import { beforeEach, describe, expect, test, vi } from 'vitest';
import {
  listWithUnfinished,
  readBytes,
  readFile,
  removeFile,
  resolveStoredPath,
  writeFile,
} from '../../core/files.ts';
import type { JsonMap } from '../../core/json.ts';
import { checkpointFolderOf } from '../layers/layerImages.ts';
import { keyOf, layerBox } from '../../core/canvasRecords.ts';
import { loadCanvasLayers } from '../layers/layerStore.ts';
import { createCanvasDocument } from './canvasLifecycle.ts';
import { CanvasPreviews, previewPathOf } from './picture/preview.ts';
import { CanvasDocumentRestoreService } from './restore.ts';
import { saveCheckpoint } from './save.ts';
import { backupFolderOf, CanvasBackupService } from './snapshots.ts';
import { clearDevice, colorOf, pictureFile, spoilFile } from './testCanvas.ts';

const size = { width: 64, height: 48 };
let canvasId: string;

const open = (checksPixels = false) =>
  CanvasDocumentRestoreService.loadForNativeCanvas(canvasId, size, checksPixels);

/** Creates a canvas with a red layer, a blue layer and a backup. */
beforeEach(async () => {
  await clearDevice();
  canvasId = (await createCanvasDocument({ name: '画布 1', source: 'test', ...size })).id;
  await saveCheckpoint({
    canvasId,
    layerStack: [
      { layerId: 2, name: '蓝', imageWidth: 6, imageHeight: 4 },
      { layerId: 1, name: '红', imageWidth: 5, imageHeight: 4 },
    ],
    dirtyLayers: [
      { layerId: 1, imagePath: await pictureFile('red', 5, 4), offsetX: 1, offsetY: 2 },
      { layerId: 2, imagePath: await pictureFile('blue', 6, 4), offsetX: 3, offsetY: 4 },
    ],
  });
  await CanvasBackupService.requestBackupSnapshot(canvasId);
});

async function shown(checksPixels = false) {
  const { layers, notice } = await open(checksPixels);
  const pictures = await Promise.all(
    layers.map(
      async ({ name, imgPath, offsetX }) => `${name} ${imgPath ? await colorOf(imgPath) : ''} ${offsetX}`,
    ),
  );
  return { pictures, notice };
}

const changeRecords = (change: (layers: JsonMap[]) => unknown) =>
  layerBox.update(keyOf(canvasId, 'layers'), (layers) => change(layers as JsonMap[]));

const pathOf = async (index: number) =>
  resolveStoredPath((await loadCanvasLayers(canvasId))!.layers[index]!.imagePath!);

/** Truncates a layer's file, as a power failure can. */
async function breakPicture(index: number): Promise<void> {
  const path = await pathOf(index);
  await writeFile(path, (await readFile(path))!.slice(0, 40));
}

/** Paints the blue layer green, and adds a black one above it. */
async function drawMore(): Promise<void> {
  const [red, blue] = (await open()).layers;
  await saveCheckpoint({
    canvasId,
    layerStack: [
      { layerId: 3, name: '黑', imageWidth: 2, imageHeight: 2 },
      { layerId: 2, name: '蓝', stableLayerId: blue!.stableLayerId },
      { layerId: 1, name: '红', stableLayerId: red!.stableLayerId },
    ],
    dirtyLayers: [
      { layerId: 2, imagePath: await pictureFile('green', 6, 4), offsetX: 5, offsetY: 4 },
      { layerId: 3, imagePath: await pictureFile('black', 2, 2), offsetX: 9, offsetY: 1 },
    ],
    isInterim: true,
  });
}

const dropBackups = () => removeFile(backupFolderOf(canvasId));
const whole = ['红 red 1', '蓝 blue 3'];

describe('a damaged canvas opens with everything that can be restored', () => {
  test.each<[string, () => Promise<unknown>, string[], string | undefined]>([
    ['nothing', async () => undefined, whole, undefined],
    [
      'a field of a layer',
      () =>
        changeRecords(([red, blue]) => [red, { ...blue, opacity: 'half', createdAt: 'then', offsetX: 3.2 }]),
      whole,
      undefined,
    ],
    [
      'an entry of the list, when the backup is older than the pictures',
      async () => (await drawMore(), await changeRecords(([red, , black]) => [red, 'broken', black])),
      ['红 red 1', '蓝 green 5', '图层 3 black 9'],
      '作品数据已损坏，已恢复到最近的备份',
    ],
    [
      'an entry of the list, without a backup',
      async () => (await dropBackups(), await changeRecords(([, blue]) => ['broken', blue])),
      ['蓝 blue 3', '图层 2 red 1'],
      '图层数据已损坏，已用图层文件恢复画面，它们的顺序可能有变化',
    ],
    [
      'two layers with one id',
      () => changeRecords(([red, blue]) => [red, { ...blue, id: red!.id }]),
      whole,
      undefined,
    ],
    ['the same layer twice', () => changeRecords(([red, blue]) => [red, red, blue]), whole, undefined],
    ['a picture', () => breakPicture(1), whole, '图层“蓝”的画面已损坏，已从备份恢复'],
    [
      'a picture, without a backup',
      async () => (await dropBackups(), await breakPicture(1)),
      ['红 red 1', '蓝  0'],
      '图层“蓝”的画面已损坏且没有备份，其他图层不受影响',
    ],
    [
      'some bytes of a picture',
      async () => spoilFile(await pathOf(1)),
      whole,
      '图层“蓝”的画面已损坏，已从备份恢复',
    ],
    [
      'the records, when the backup is older than the pictures',
      async () => (await drawMore(), await layerBox.clear(keyOf(canvasId))),
      ['红 red 1', '蓝 green 5', '图层 3 black 9'],
      '作品数据已损坏，已恢复到最近的备份',
    ],
    ['the list', () => changeRecords(() => 'broken'), whole, '作品数据已损坏，已恢复到最近的备份'],
    [
      'the list, which is missing',
      () => layerBox.clear(keyOf(canvasId)),
      whole,
      '作品数据已损坏，已恢复到最近的备份',
    ],
    [
      'all but the preview',
      async () => {
        await CanvasPreviews.store(canvasId, (await readBytes(await pictureFile('green', 32, 24)))!);
        await dropBackups();
        await removeFile(resolveStoredPath(checkpointFolderOf(canvasId)));
        await changeRecords(() => ['broken']);
      },
      ['图层 1 green 0'],
      '图层数据已损坏，已用作品预览恢复画面',
    ],
    [
      'all but the pictures',
      async () => {
        await dropBackups();
        await removeFile(previewPathOf(canvasId));
        await changeRecords(() => 'broken');
      },
      ['图层 1 red 1', '图层 2 blue 3'],
      '图层数据已损坏，已用图层文件恢复画面，它们的顺序可能有变化',
    ],
  ])('damaged: %s', async (_, damage, pictures, notice) => {
    await damage();
    expect(await shown(true)).toEqual({ pictures, notice });
    // It is intact again and can be saved.
    expect(await shown()).toEqual({ pictures, notice: undefined });
    const { layers } = await open();
    const layerStack = layers.toReversed().map(({ stableLayerId }, i) => ({ layerId: i + 1, stableLayerId }));
    expect(await saveCheckpoint({ canvasId, layerStack })).toMatchObject({ saved: true });
    expect(await shown()).toEqual({ pictures, notice: undefined });
  });
});

test.each<[string, () => Promise<unknown>]>([
  ['no picture', async () => (await breakPicture(0), await breakPicture(1))],
  [
    'neither a picture nor a readable list',
    async () => (await breakPicture(0), await breakPicture(1), await changeRecords(() => ({ broken: true }))),
  ],
])("a painted canvas with %s and no backup doesn't open, and stays unchanged", async (_, damage) => {
  await dropBackups();
  await removeFile(previewPathOf(canvasId));
  await damage();
  const stored = await layerBox.entries();
  await expect(open()).rejects.toThrow();
  expect(await layerBox.entries()).toEqual(stored);
});

test('after the device has slept, a repair brings back nothing that was undone', async () => {
  const [, blue] = (await open()).layers;
  const { stableLayerId } = blue!;
  for (const color of ['green', 'blue']) {
    const layerStack = [{ layerId: 1, stableLayerId, imageWidth: 6, imageHeight: 4 }];
    const dirtyLayers = [{ layerId: 1, imagePath: await pictureFile(color, 6, 4), offsetX: 3 }];
    await saveCheckpoint({ canvasId, layerStack, dirtyLayers, isInterim: true });
  }
  // This clock stops while the device sleeps.
  const clock = vi.spyOn(performance, 'now').mockReturnValue(-3_600_000);
  await CanvasBackupService.backUp(canvasId);
  clock.mockRestore();
  await breakPicture(0);
  expect((await shown()).pictures).toEqual(['蓝 blue 3']);
});

test('unused layer files are removed with the first save of the next sitting', async () => {
  const folder = resolveStoredPath(checkpointFolderOf(canvasId));
  const files = async () => (await listWithUnfinished(folder)).length;
  const [, blue] = (await open()).layers;
  const { stableLayerId } = blue!;
  const layerStack = [{ layerId: 1, stableLayerId, imageWidth: 6, imageHeight: 4 }];
  const dirtyLayers = [{ layerId: 1, imagePath: await pictureFile('green', 6, 4), offsetX: 3 }];
  await saveCheckpoint({ canvasId, layerStack, dirtyLayers });
  expect(await files()).toBe(3);
  // A browser that is killed while it writes a file leaves one like this.
  await writeFile(`${folder}/layer_x_a.png.writing.crswap`, 'half');
  expect((await shown()).pictures).toEqual(['蓝 green 3']);
  await saveCheckpoint({ canvasId, layerStack });
  expect(await files()).toBe(1);
  expect((await shown()).pictures).toEqual(['蓝 green 3']);
});

test('a preloaded canvas opens with what was saved since', async () => {
  CanvasDocumentRestoreService.preload(canvasId);
  const [, blue] = (await open()).layers;
  CanvasDocumentRestoreService.preload(canvasId);
  const { stableLayerId } = blue!;
  await saveCheckpoint({ canvasId, layerStack: [{ layerId: 1, stableLayerId, name: '天空' }] });
  expect((await shown()).pictures).toEqual(['天空 blue 3']);
});

test.each([
  ['图层7', '图层 1'],
  ['草稿', '草稿'],
])('an only layer named %s opens as %s', async (name, expected) => {
  await changeRecords(([, blue]) => [{ ...blue, name }]);
  expect((await open()).layers).toMatchObject([{ name: expected }]);
});
