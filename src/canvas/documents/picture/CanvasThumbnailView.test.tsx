/*
 * Checks the view against real files and a real browser image. A saved canvas loses its thumbnail
 * and gets an unreadable preview, so the first picture can only come from its stored layers. A
 * second save in another colour must then reach the view that is already mounted.
 */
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

test('a thumbnail updates after each save, and is recreated when damaged', async () => {
  const { id } = await createCanvasDocument({ name: 'A', source: 'test', width: 60, height: 30 });
  const save = async (color: string) =>
    saveCheckpoint({
      canvasId: id,
      layerStack: [{ layerId: 1, imageWidth: 60, imageHeight: 30 }],
      dirtyLayers: [{ layerId: 1, imagePath: await pictureFile(color, 60, 30) }],
    });
  await save('red');
  // The cache was cleared, and the preview is damaged too.
  await removeFile(thumbnailPathOf(id));
  await writeFile(previewPathOf(id), 'broken');
  const canvas = (await CanvasStorage.findCanvasById(id))!;
  const { container } = await render(
    <div style={{ width: 100, height: 100 }}>
      <CanvasThumbnailView canvas={canvas} />
    </div>,
  );
  const shown = () => {
    // Undefined until an image has been decoded, which makes the poll try again.
    const image = container.querySelector('img');
    if (!image?.complete || !image.naturalWidth) return undefined;
    const context = new OffscreenCanvas(1, 1).getContext('2d')!;
    // Drawn at its natural size, so that the single pixel kept is the top left one.
    context.drawImage(image, 0, 0);
    const { width, height } = image.getBoundingClientRect();
    // Scaling changes colours slightly.
    const [red = 0, , blue = 0] = context.getImageData(0, 0, 1, 1).data;
    return [red > 250 ? 'red' : blue > 250 ? 'blue' : 'another colour', width, height];
  };
  // 60 by 30 is a ratio of 2, so the picture fills the 100 pixel wide box at a height of 50.
  await expect.poll(shown).toEqual(['red', 100, 50]);
  // The mounted view keeps the canvas it was given before this save, so the update can't come from
  // new props.
  await save('blue');
  await expect.poll(shown).toEqual(['blue', 100, 50]);
});
