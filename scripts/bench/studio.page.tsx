import { createRoot } from 'react-dom/client';
import { CanvasDocumentMeta, canvasListBox, CanvasStorage } from '../../src/canvas/documents/canvasList.ts';
import {
  CanvasPreviews,
  previewPathOf,
  thumbnailPathOf,
} from '../../src/canvas/documents/picture/preview.ts';
import { copyFile, writeFile } from '../../src/core/files.ts';
import { pages } from '../../src/core/navigation.ts';
import { StudioPage } from '../../src/features/studio/StudioPage.tsx';
import { AppScreen } from '../../src/ui/AppScreen.tsx';
import '../../src/ui/theme.css';
import { connectBrowserHost } from '../../host/browser.ts';

const count = 500;
const sizes = [
  [768, 1024],
  [1024, 768],
  [1024, 1024],
] as const;

connectBrowserHost();
CanvasStorage.bindAccount(1);
const pictures = await Promise.all(Array.from({ length: 12 }, (_, index) => paint(index)));
const canvases = Array.from({ length: count }, (_, index) => {
  const [width, height] = sizes[index % sizes.length]!;
  const id = CanvasStorage.generateCanvasId();
  const previewImagePath = previewPathOf(id);
  return { id, name: `画布 ${index}`, createdAt: new Date(), width, height, previewImagePath };
});
await canvasListBox().put(
  'canvasList',
  canvases.map((canvas) => CanvasDocumentMeta.toJson(canvas)),
);
for (const [index, canvas] of canvases.entries()) {
  const like = canvases[index % pictures.length]!;
  if (like === canvas) {
    await writeFile(canvas.previewImagePath, pictures[index]!);
    await CanvasPreviews.restoreThumbnail(canvas);
  } else await copyFile(thumbnailPathOf(like.id), thumbnailPathOf(canvas.id));
}

/** A picture that takes as long to decode as a real painting. */
async function paint(index: number): Promise<Uint8Array<ArrayBuffer>> {
  const [width, height] = sizes[index % sizes.length]!;
  const context = new OffscreenCanvas(width, height).getContext('2d')!;
  for (let dab = 0; dab < 3000; dab += 1) {
    const at = (step: number) => ((dab + 1) * (index + 2) * step) % 997;
    context.fillStyle = `hsl(${at(7) % 360} 70% ${30 + (at(11) % 60)}% / 0.5)`;
    context.beginPath();
    context.ellipse((at(31) / 997) * width, (at(53) / 997) * height, 10 + (at(3) % 60), 14, at(5), 0, 7);
    context.fill();
  }
  return new Uint8Array(await (await context.canvas.convertToBlob()).arrayBuffer());
}

pages.push({ content: <StudioPage /> });
document.querySelector<HTMLElement>('#root')!.style.height = '100%';
createRoot(document.querySelector('#root')!).render(<AppScreen />);

const pixelsPerFrame = 45;

/** Scrolls to the end; returns the duration of each frame in milliseconds. */
async function scroll(): Promise<readonly number[]> {
  const frame = () => new Promise<number>(requestAnimationFrame);
  const scroller = document.querySelector('main [class*=scroller]')!;
  const times: number[] = [];
  let last = await frame();
  while (scroller.scrollTop < scroller.scrollHeight - scroller.clientHeight - 1) {
    scroller.scrollTop += pixelsPerFrame;
    const now = await frame();
    times.push(now - last);
    last = now;
  }
  return times;
}
Object.assign(window, { scrollStudio: scroll });
