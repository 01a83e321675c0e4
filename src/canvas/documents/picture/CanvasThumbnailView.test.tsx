import { beforeEach, expect, test } from 'vitest';
import { render } from 'vitest-browser-react';
import { removeFile, writeFile } from '../../../core/files.ts';
import { createCanvasDocument } from '../canvasLifecycle.ts';
import { CanvasStorage } from '../canvasList.ts';
import { saveCheckpoint } from '../save.ts';
import { clearDevice, pictureFile } from '../testCanvas.ts';
import { CanvasThumbnailView } from './CanvasThumbnailView.tsx';
import { previewPathOf, thumbnailPathOf } from './preview.ts';

beforeEach(clearDevice);

test('the picture of a canvas follows its saves, and is made anew when it is damaged', async () => {
  const { id } = await createCanvasDocument({ name: 'A', source: 'test', width: 60, height: 30 });
  const save = async (color: string) =>
    saveCheckpoint({
      canvasId: id,
      layerStack: [{ layerId: 1, imageWidth: 60, imageHeight: 30 }],
      dirtyLayers: [{ layerId: 1, imagePath: await pictureFile(color, 60, 30) }],
    });
  await save('red');
  // As after clearing the caches, with a preview that is damaged too.
  await removeFile(thumbnailPathOf(id));
  await writeFile(previewPathOf(id), 'broken');
  const canvas = (await CanvasStorage.findCanvasById(id))!;
  const { container } = await render(
    <div style={{ width: 100, height: 100 }}>
      <CanvasThumbnailView canvas={canvas} />
    </div>,
  );
  const shown = () => {
    const image = container.querySelector('img');
    if (!image?.complete || !image.naturalWidth) return undefined;
    const context = new OffscreenCanvas(1, 1).getContext('2d')!;
    context.drawImage(image, 0, 0);
    const { width, height } = image.getBoundingClientRect();
    // Small copies are a little off.
    const [red = 0, , blue = 0] = context.getImageData(0, 0, 1, 1).data;
    return [red > 250 ? 'red' : blue > 250 ? 'blue' : 'another colour', width, height];
  };
  await expect.poll(shown).toEqual(['red', 100, 50]);
  await save('blue');
  await expect.poll(shown).toEqual(['blue', 100, 50]);
});
