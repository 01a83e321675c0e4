/*
 * Follows one canvas through creation, saving, reopening, copying and deletion, and checks that
 * layers and their settings survive each step. The setup empties both folders and the list of
 * account 7, so that the final check of the list sees only canvases made here. `pngFile` provides
 * the pictures that a checkpoint refers to by path.
 */
import { beforeEach, expect, test } from 'vitest';
import { folders, joinPath, removeFile, writeFile } from '../../core/files.ts';
import { loadCanvasLayers } from '../layers/layerStore.ts';
import { CanvasStorage } from './canvasList.ts';
import { CanvasDuplicateService, createCanvasDocument, deleteCanvas } from './canvasLifecycle.ts';
import { CanvasDocumentRestoreService } from './restore.ts';
import { saveCheckpoint } from './save.ts';

const size = { width: 300, height: 200 };

beforeEach(async () => {
  await removeFile(folders.documents);
  await removeFile(folders.temporary);
  // Has to come before the list is read: without an account the list is reported as empty, and old
  // entries would stay.
  await CanvasStorage.bindAccount(7);
  for (const { id } of await CanvasStorage.getCanvasListAsync()) await CanvasStorage.removeCanvas(id);
});

async function pngFile(name: string, color: string, width: number, height: number): Promise<string> {
  const context = new OffscreenCanvas(width, height).getContext('2d')!;
  context.fillStyle = color;
  context.fillRect(0, 0, width, height);
  const path = joinPath(folders.temporary, 'test', `${name}.png`);
  // `convertToBlob` produces a PNG unless told otherwise.
  await writeFile(path, await context.canvas.convertToBlob());
  return path;
}

test('what was saved comes back', async () => {
  const { id } = await createCanvasDocument({ name: '画布 1', source: 'test', ...size });
  const opened = await CanvasDocumentRestoreService.loadForNativeCanvas(id, size);
  const { stableLayerId } = opened.layers[0]!;
  // Only layer 2 has new pixels. Layer 1 is listed with a size of 0 and its `stableLayerId`, which
  // ties it to the layer made at creation.
  const reply = await saveCheckpoint({
    canvasId: id,
    dirtyLayers: [{ layerId: 2, imagePath: await pngFile('2', 'red', 50, 40), offsetX: 10, offsetY: 20 }],
    layerStack: [
      { layerId: 2, name: '图层 2', imageWidth: 50, imageHeight: 40, blendType: 3, clipMask: true },
      { layerId: 1, stableLayerId, name: '图层 1', imageWidth: 0, imageHeight: 0 },
    ],
    previewImagePath: await pngFile('preview', 'red', 300, 200),
    selectedLayerId: 2,
  });
  expect(reply).toMatchObject({ saved: true });
  const again = await CanvasDocumentRestoreService.loadForNativeCanvas(id, size);
  // The checkpoint lists layer 2 first, but loading returns the layers in reverse, so layer 1
  // comes first here.
  expect(again.layers).toMatchObject([
    { stableLayerId, imageWidth: 0 },
    { name: '图层 2', offsetX: 10, offsetY: 20, imageWidth: 50, blendMode: 3, isClipmask: true },
  ]);
  // Layer 2 was selected, which is index 1 in the loaded order.
  expect(again.selectedLayerIndex).toBe(1);
  const [meta] = await CanvasStorage.getCanvasListAsync();
  expect(meta!.previewImagePath).toBeTruthy();
  const copy = await CanvasDuplicateService.duplicate(meta!);
  const copied = await CanvasDocumentRestoreService.loadForNativeCanvas(copy.id, size);
  expect(copied.layers[1]).toMatchObject({ blendMode: 3, isClipmask: true, imageWidth: 50 });
  await deleteCanvas(id);
  expect(await loadCanvasLayers(id)).toBeUndefined();
  // Deleting the original must leave the copy as the only entry.
  expect((await CanvasStorage.getCanvasListAsync()).map((one) => one.id)).toEqual([copy.id]);
});
