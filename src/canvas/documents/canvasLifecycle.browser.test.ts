/*
 * Takes canvases through their whole life in the browser: creation, listing, copying, deletion,
 * clean-up after closed tabs and repair of the list from backups. All tests but the first build
 * their canvases with `paintedCanvas`, then call the functions a tab would call and look at the
 * list, the layers and the files. They share the storage of the device and the account bound in
 * `CanvasStorage`, so `clearDevice` runs before each one, and account 7 has to be signed in when a
 * test starts. Damage is planted by writing to the storage box directly.
 */
import { beforeEach, expect, test } from 'vitest';
import {
  folders,
  listFolder,
  removeFile,
  resolveStoredPath,
  sizeOnDisk,
  writeFile,
} from '../../core/files.ts';
import { writePng } from '../../core/pixels/png.ts';
import { container } from '../../core/state.ts';
import { StorageBox } from '../../core/storage.ts';
import { layerBox } from '../../core/canvasRecords.ts';
import { loadCanvasLayers, resetCanvasLayerStore } from '../layers/layerStore.ts';
import { LayerInfo } from '../layers/layerRecord.ts';
import {
  copyCanvas,
  createCanvasDocument,
  deleteCanvas,
  finishInterruptedWork,
  lockCanvas,
} from './canvasLifecycle.ts';
import { createAndOpenCanvas } from '../newCanvas/createCanvas.ts';
import { studioPageUiProvider } from '../newCanvas/pageUi.ts';
import { openAccountCanvases } from './accountCanvases.ts';
import { CanvasStorage, type CanvasDocumentMeta } from './canvasList.ts';
import { CanvasDocumentRestoreService } from './restore.ts';
import { saveCheckpoint } from './save.ts';
import { backupFolderOf, CanvasBackupService } from './snapshots.ts';
import { clearDevice, colorOf, onFullDevice, pictureFile } from './testCanvas.ts';
import { beginWork, unfinishedWork } from './unfinished.ts';

const size = { width: 64, height: 48 };
/**
 * The stored list of account 7, reached without `CanvasStorage`, so that tests can damage it and
 * see the raw entries that `getCanvasListAsync` leaves out.
 */
const box = new StorageBox('canvas_list_7');

beforeEach(clearDevice);

/** A canvas with a red layer, a preview and a backup. */
async function paintedCanvas(name: string): Promise<CanvasDocumentMeta> {
  const { id } = await createCanvasDocument({ name, source: 'test', ...size });
  // The picture is 5 pixels wide on a canvas of 64, so later tests can recognise this state of the
  // layer in a backup by its width.
  await saveCheckpoint({
    canvasId: id,
    documentWidth: size.width,
    documentHeight: size.height,
    layerStack: [{ layerId: 1, imageWidth: 5, imageHeight: 4 }],
    dirtyLayers: [{ layerId: 1, imagePath: await pictureFile('red', 5, 4) }],
  });
  await CanvasBackupService.requestBackupSnapshot(id);
  // Read from the list again, because the object returned at creation has no preview path or time.
  return (await CanvasStorage.findCanvasById(id))!;
}

const names = async () => (await CanvasStorage.getCanvasListAsync()).map(({ name }) => name);

test('a new canvas opens in the studio', async () => {
  const { id } = await createAndOpenCanvas(
    { name: '画布 1', source: 'test', ...size },
    { switchToStudio: false },
  );
  expect(container.read(studioPageUiProvider).pendingOpenCanvasId).toBe(id);
  // `toMatchObject` also compares the length of arrays, so there must be exactly one layer.
  expect((await CanvasDocumentRestoreService.loadForNativeCanvas(id, size)).layers).toMatchObject([
    { name: '图层 1' },
  ]);
});

test('a damaged entry hides only itself, and survives changes to the list', async () => {
  await paintedCanvas('A');
  // The id and name are fine, but `then` is no date, so `fromJson` throws and the entry gets no
  // `meta`.
  const broken = { id: 'u7_1', name: 'B', createdAt: 'then' };
  await box.update('canvasList', (list) => [broken, 'broken', ...(list as unknown[])]);
  // Three additions at once would lose canvases if reading and writing the list were separate
  // steps. `changeList` does both inside one `update`.
  await Promise.all(['C', 'D', 'E'].map((name) => createCanvasDocument({ name, source: 'test', ...size })));
  expect((await names()).toSorted()).toEqual(['A', 'C', 'D', 'E']);
  // `changeList` writes unreadable entries back from their `stored` value, so both kinds of
  // damage, a bad field and a bare string, must still be there.
  expect(await box.get('canvasList')).toEqual(expect.arrayContaining([broken, 'broken']));
});

test('the canvas last drawn on comes first', async () => {
  // The elements are awaited from left to right, so A is finished before B is begun.
  const [a] = [await paintedCanvas('A'), await paintedCanvas('B')];
  await createCanvasDocument({ name: 'C', source: 'test', ...size });
  // C has no preview and is placed by its creation time, which is later than the previews of the
  // other two.
  expect(await names()).toEqual(['C', 'B', 'A']);
  // One millisecond ahead, so that A sorts before C even if C was created in this same
  // millisecond.
  await CanvasStorage.updateCanvas(a.id, { previewUpdatedAt: new Date(Date.now() + 1) });
  expect(await names()).toEqual(['A', 'C', 'B']);
});

test('a copy looks the same and has its own files', async () => {
  const source = await paintedCanvas('A');
  const picture = { ...size, data: new Uint8ClampedArray(64 * 48 * 4).fill(200) };
  await writeFile(resolveStoredPath('source.png'), writePng(picture));
  // The first layer has pixels and a live smart source, so two files must be copied for it. The
  // second sets blending, clipping, locking, visibility and opacity, which must come through
  // unchanged.
  const layers = [
    {
      ...(await loadCanvasLayers(source.id))!.layers[0]!,
      smartSourcePath: 'source.png',
      smartSourceLive: true,
    },
    {
      ...LayerInfo.createDefault(1),
      blendType: 7,
      clipMask: true,
      isAlphaLocked: true,
      isHidden: true,
      opacity: 0.3,
    },
  ];
  const background = { ...LayerInfo.createBackground(), backgroundColor: 0xff102030, isHidden: true };
  await resetCanvasLayerStore(source.id, { background, layers, selectedLayerId: layers[0]!.id });

  const copy = await copyCanvas(source);
  expect(copy).toMatchObject({ name: 'A 副本', ...size });
  // With the original gone, a path in the copy that still led to its image folder would fail the
  // checks below.
  await deleteCanvas(source.id);
  const copied = (await loadCanvasLayers(copy.id))!;
  const { id, name, createdAt } = layers[0]!;
  // Paths are left out because they must differ: `copyLayer` puts the smart source into the image
  // folder of the copy. `smartSourceLive` stays true only if the source file was found.
  const first = { id, name, createdAt, smartSourceLive: true };
  expect(copied).toMatchObject({ background, layers: [first, layers[1]!], selectedLayerId: id });
  const [red] = (await CanvasDocumentRestoreService.loadForNativeCanvas(copy.id, size)).layers;
  expect(await colorOf(red!.imgPath!)).toBe('red');
  expect(await sizeOnDisk(resolveStoredPath(copied.layers[0]!.smartSourcePath!))).toBeGreaterThan(0);
  expect(await sizeOnDisk(resolveStoredPath(copy.previewImagePath!))).toBeGreaterThan(0);
});

test('a copy shows what was drawn last, even if the preview of the original is outdated', async () => {
  const source = await paintedCanvas('A');
  // As large as the canvas, so a preview rendered from this layer is blue all over.
  const layerStack = [{ layerId: 1, imageWidth: 64, imageHeight: 48 }];
  const dirtyLayers = [{ layerId: 1, imagePath: await pictureFile('blue', 64, 48) }];
  await saveCheckpoint({ canvasId: source.id, layerStack, dirtyLayers, isInterim: true });
  // `source` still names the red preview. Since that is outdated, `copyCanvas` hands no preview to
  // `makeCanvas`, which then renders one from the layers.
  const copy = await copyCanvas(source);
  expect(await colorOf(resolveStoredPath(copy.previewImagePath!))).toBe('blue');
});

test('deleting a canvas removes all its files, unless another tab has it open', async () => {
  const canvas = await paintedCanvas('A');
  await layerBox.put(`canvas_${canvas.id}_ai_prompt`, 'a cat');
  const release = (await lockCanvas(canvas.id))!;
  expect(await lockCanvas(canvas.id)).toBeUndefined();
  // Waits for `lockTimeoutMs` before it gives up. The lock comes before any removal, so the list
  // is untouched afterwards.
  await expect(deleteCanvas(canvas.id)).rejects.toThrow('正在另一个页面中打开');
  expect(await names()).toEqual(['A']);
  // Started while the lock is still held: the release comes within the waiting time, so this
  // deletion goes through.
  const deletion = deleteCanvas(canvas.id);
  await release();
  await deletion;
  expect(await names()).toEqual([]);
  expect(await layerBox.entries()).toEqual([]);
  expect(await sizeOnDisk(folders.documents)).toBe(0);
});

test('a canvas can be deleted on a full device', async () => {
  for (const name of ['A', 'B', 'C', 'D', 'E', 'F']) {
    const { id } = await paintedCanvas(name);
    // Whenever a write fails for lack of space, `removeFromList` deletes the next entry of
    // `filesOf` and tries again, until the smaller list fits.
    await onFullDevice(() => deleteCanvas(id));
    expect(await names()).toEqual([]);
  }
  expect(await sizeOnDisk(folders.documents)).toBe(0);
});

test("work that a closed tab left half done is finished later, but only on the account's own canvases", async () => {
  const [kept, outdated, deleted] = [
    await paintedCanvas('A'),
    await paintedCanvas('B'),
    await paintedCanvas('C'),
  ];
  // A is still listed, so its `removal` note is merely cleared. B gets a new preview. C is no
  // longer listed, so its contents are deleted.
  await beginWork(kept.id, 'removal');
  await beginWork(outdated.id, 'preview');
  await beginWork(deleted.id, 'removal');
  // Takes away the entry but leaves the files, as if the tab had closed halfway through
  // `deleteCanvas`.
  await CanvasStorage.removeCanvas(deleted.id);
  await resetCanvasLayerStore('u8_1');
  // Account 7 is signed in, so the absence of this canvas from the list proves nothing, and its
  // layers must stay.
  await beginWork('u8_1', 'removal');
  await finishInterruptedWork();
  expect(await names()).toEqual(['B', 'A']);
  expect((await CanvasStorage.findCanvasById(outdated.id))!.previewUpdatedAt).not.toEqual(
    outdated.previewUpdatedAt,
  );
  expect(await loadCanvasLayers(deleted.id)).toBeUndefined();
  expect(await loadCanvasLayers('u8_1')).toBeDefined();
  expect(await listFolder(resolveStoredPath('canvas_images'))).toHaveLength(2);
});

test('the end of a sitting is in a backup, even right after the last one', async () => {
  const { id } = await paintedCanvas('A');
  const layerStack = [{ layerId: 1, imageWidth: 9, imageHeight: 4 }];
  const dirtyLayers = [{ layerId: 1, imagePath: await pictureFile('blue', 9, 4) }];
  await saveCheckpoint({ canvasId: id, layerStack, dirtyLayers });
  const newest = async () => (await CanvasBackupService.read(id).next()).value?.layers[0]?.png?.width;
  // The new checkpoint alone has made no backup yet: the newest one still holds the picture 5
  // pixels wide.
  expect(await newest()).toBe(5);
  await finishInterruptedWork();
  expect(await newest()).toBe(9);
  expect(await unfinishedWork()).toEqual([]);
});

test('finishing old work never deletes a canvas that is only missing from the list', async () => {
  const [copied, damaged] = [await paintedCanvas('A'), await paintedCanvas('B')];
  // `makeCanvas` leaves this state if the tab closes just after the canvas has entered the list.
  await beginWork(copied.id, 'removal');
  await beginWork(damaged.id, 'preview');
  await box.update('canvasList', (list) =>
    (list as { id: string }[]).map((entry) =>
      entry.id === damaged.id ? { ...entry, createdAt: 'then' } : entry,
    ),
  );
  // Not awaited, so the account is signed out before the first canvas is looked at. No id then
  // matches the current account, and both are skipped.
  const finishing = finishInterruptedWork();
  CanvasStorage.clearCurrentUser();
  await finishing;
  await openAccountCanvases(7);
  await finishInterruptedWork();
  for (const { id } of [copied, damaged]) {
    const { layers } = await CanvasDocumentRestoreService.loadForNativeCanvas(id, size);
    expect(await colorOf(layers[0]!.imgPath!)).toBe('red');
  }
});

test("a deleted canvas can't be copied, and another account's canvas can't enter the list", async () => {
  const canvas = await paintedCanvas('A');
  await deleteCanvas(canvas.id);
  await expect(copyCanvas(canvas)).rejects.toThrow('已被删除');
  // The id names account 8 as the owner, so `upsertCanvas` refuses before it touches the list of
  // account 7.
  await expect(CanvasStorage.upsertCanvas({ ...canvas, id: 'u8_1' })).rejects.toThrow('账号已切换');
  expect(await names()).toEqual([]);
});

// New canvases are put at the front of the stored list, so the third case receives B before A. It
// keeps B intact and spoils the date of A.
test.each<[string, (list: readonly object[]) => unknown]>([
  ['missing', () => undefined],
  ['damaged', () => 'broken'],
  ['damaged in part', ([b, a]) => ['broken', b, { ...a, createdAt: 'then' }]],
])('canvases are restored from backups when the list is %s', async (_, damage) => {
  await paintedCanvas('A');
  await paintedCanvas('B');
  // Without the layer records, the layers can only come from the backups.
  await layerBox.clear();
  await box.change({ canvasList: damage((await box.get('canvasList')) as object[]) });
  // `openAccountCanvases` returns at once for the account already bound, so without this the list
  // would not be repaired.
  CanvasStorage.clearCurrentUser();
  await openAccountCanvases(7);
  expect((await names()).toSorted()).toEqual(['A', 'B']);
  const found = (await CanvasStorage.getCanvasListAsync()).find(({ name }) => name === 'A');
  expect(found).toMatchObject(size);
  const { layers } = await CanvasDocumentRestoreService.loadForNativeCanvas(found!.id, size);
  expect(await colorOf(layers[0]!.imgPath!)).toBe('red');
});

test('a copy has a backup before anybody draws on it', async () => {
  const { id } = await copyCanvas(await paintedCanvas('A'));
  const newest = async () => (await CanvasBackupService.read(id).next()).value;
  // `makeCanvas` starts the backup without waiting for it, so the test has to poll.
  await expect
    .poll(newest, { timeout: 10_000 })
    .toMatchObject({ name: 'A 副本', layers: [{ png: { width: 5 } }] });
});

test('a copy without a backup is restored from its layers', async () => {
  const { id } = await copyCanvas(await paintedCanvas('A'));
  // Copying has started a backup in the background. One is awaited before the folder is removed,
  // since a backup finishing later could put the folder back.
  await CanvasBackupService.backUp(id);
  await removeFile(backupFolderOf(id));
  CanvasStorage.clearCurrentUser();
  await box.delete('canvasList');
  await openAccountCanvases(7);
  const found = await CanvasStorage.getCanvasListAsync();
  // A gets its name back from its backup. The name of the copy went with the list, so a default
  // name takes its place, while the size is still recovered.
  expect(found.map(({ name }) => name).toSorted()).toEqual(['A', '恢复的画布']);
  expect(found).toMatchObject([size, size]);
});
