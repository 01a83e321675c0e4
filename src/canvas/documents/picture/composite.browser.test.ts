/*
 * Compares flattened canvases with the picture that the test engine draws from the same layers,
 * then checks the publishing cache and the result for lost layer files. Each test starts on a
 * cleared device with a new canvas of the engine's document size. The layers come from a helper
 * that writes a PNG and returns the record pointing to it. A test has to put these records into
 * the layer store before it composites.
 */
import { beforeEach, expect, test } from 'vitest';
import { documentSize, openTestEngine } from '../../../../host/engine/testEngine.ts';
import {
  folders,
  joinPath,
  listFolder,
  removeFile,
  resolveStoredPath,
  writeFile,
} from '../../../core/files.ts';
import { readPng, writePng } from '../../../core/pixels/png.ts';
import { LayerInfo } from '../../layers/layerRecord.ts';
import { resetCanvasLayerStore } from '../../layers/layerStore.ts';
import { createCanvasDocument } from '../canvasLifecycle.ts';
import { CanvasStorage, type CanvasDocumentMeta } from '../canvasList.ts';
import { clearDevice } from '../testCanvas.ts';
import { CanvasCompositeService } from './composite.ts';
import { CanvasPreviews } from './preview.ts';

let canvas: CanvasDocumentMeta;

beforeEach(async () => {
  await clearDevice();
  canvas = await createCanvasDocument({ name: '画布 1', source: 'test', ...documentSize });
});

/** A layer of all colours and opacities. */
async function paintedLayer(index: number, more: Partial<LayerInfo>): Promise<LayerInfo> {
  const [width, height] = [120, 70];
  const data = new Uint8ClampedArray(width * height * 4);
  for (let i = 0; i < data.length; i += 1) data[i] = ((i >> 2) * (3 + (i & 3)) + index * 50) ^ (i >> 7);
  const imagePath = `test/${index}.png`;
  await writeFile(resolveStoredPath(imagePath), writePng({ width, height, data }));
  // Each layer lies elsewhere, and some cross the document's edge. Layer 0 starts 4 pixels left of
  // it. `offsetY` counts from the bottom: with a height of 100, layer 0 has its top at 100 - 30 -
  // 70 = 0, and layer 6 at 100 - 12 - 70 = 18.
  const place = { offsetX: index * 8 - 4, offsetY: 30 - index * 3, imageWidth: width, imageHeight: height };
  return { ...LayerInfo.createDefault(index), imagePath, ...place, ...more };
}

test.each([false, true])(
  'a stored canvas renders like in the engine; background hidden: %s',
  async (isHidden) => {
    // Bottom first. The position in this list also sets a layer's pixels and offsets. One clipped
    // layer lies on a visible layer, the other directly on a hidden one.
    const layers = await Promise.all(
      [
        { opacity: 0.6 },
        { blendType: 1 },
        { blendType: 11, clipMask: true, opacity: 0.8 },
        { isHidden: true },
        { clipMask: true },
        { blendType: 13 },
        { blendType: 7, opacity: 0.35 },
      ].map((look, i) => paintedLayer(i, look)),
    );
    // The same colour as the three bytes passed to the engine below. If they differ, the
    // comparison fails.
    const background = { ...LayerInfo.createBackground(), backgroundColor: 0xff3070c0, isHidden };
    await resetCanvasLayerStore(canvas.id, { background, layers });

    const { call } = openTestEngine();
    await call('bootstrapAndroidCanvasEnvironment', { ...documentSize, callbackMethod: 'onZenvaEvent' });
    // The engine gets the same layers in the same order, but under its own field names and with
    // resolved paths.
    await call(
      'createCachedLayers',
      layers.map((layer) => ({
        type: 0,
        name: layer.name,
        alpha: layer.opacity,
        blendMode: layer.blendType,
        offsetX: layer.offsetX,
        offsetY: layer.offsetY,
        imgPath: resolveStoredPath(layer.imagePath!),
        isHidden: layer.isHidden,
        isClipmask: layer.clipMask,
      })),
    );
    await call('setBackgroundLayerColor', { color: [0x30, 0x70, 0xc0], isEnded: true, addHistory: false });
    await call('setBackgroundLayerHidden', { hidden: isHidden, addHistory: false });
    await call('notifyPrepareDone', { restartSurface: false });
    const { image } = (await call('getWorkImage', documentSize)) as { image: Uint8Array<ArrayBuffer> };

    const shown = readPng(image)!;
    const stored = readPng((await CanvasCompositeService.compositeToPngBytes(canvas))!)!;
    expect([stored.width, stored.height]).toEqual([200, 100]);
    // Flattened pictures are white where the screen is transparent.
    const onPaper = shown.data.map((value, i) => {
      // `i | 3` is the index of the pixel's opacity: for `i` = 5 it is 7.
      const alpha = shown.data[i | 3]!;
      // Lays the colour on white. A value of 100 with an opacity of 51 becomes 20 + 204 = 224.
      // Where the opacity is 255, the value stays as it is.
      return (i & 3) === 3 ? 255 : Math.round((value * alpha) / 255 + 255 - alpha);
    });
    // Spreads 80,000 values into one call. A much larger document could exceed the number of
    // arguments that a browser accepts.
    const difference = Math.max(...stored.data.map((value, i) => Math.abs(value - onPaper[i]!)));
    // With a visible background both must match exactly. With a hidden one, the rounding above
    // comes on top of that in the engine's PNG, so values may differ by one.
    expect(difference).toBeLessThanOrEqual(isHidden ? 1 : 0);
  },
);

test('the picture for publishing is cached until the canvas changes', async () => {
  // Renewing a preview also writes a thumbnail into the cache folder, which mustn't be counted
  // here.
  const files = async () =>
    (await listFolder(folders.cache)).map(({ path }) => path).filter((path) => !path.includes('thumbnails'));
  // Reads the canvas anew, since the name of the cached file depends on `previewUpdatedAt`, which
  // each renewal changes in the list.
  const publish = async () =>
    CanvasCompositeService.compositeToFile((await CanvasStorage.findCanvasById(canvas.id))!);
  await CanvasPreviews.renew(canvas);
  const first = await publish();
  await writeFile(first!, 'kept');
  expect(await publish()).toBe(first);
  // Lacks the prefix of publishing files, so the cleanup after the next flattening has to leave
  // it.
  await writeFile(joinPath(folders.cache, 'other.jpg'), 'of others');
  await CanvasPreviews.renew(canvas);
  const second = await publish();
  expect(second).not.toBe(first);
  expect(await files()).toEqual(expect.arrayContaining([second, joinPath(folders.cache, 'other.jpg')]));
  // The new picture and the foreign file. The first picture is gone.
  expect(await files()).toHaveLength(2);
});

test('a canvas that has lost all its layer files renders nothing rather than a blank picture', async () => {
  const layer = await paintedLayer(0, {});
  await resetCanvasLayerStore(canvas.id, { background: LayerInfo.createBackground(), layers: [layer] });
  // Shows that the canvas renders while its file exists, so that the undefined below can only come
  // from the removal.
  expect(await CanvasCompositeService.compositeToPngBytes(canvas)).toBeDefined();
  await removeFile(resolveStoredPath(layer.imagePath!));
  expect(await CanvasCompositeService.compositeToPngBytes(canvas)).toBeUndefined();
});
