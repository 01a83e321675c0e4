import { createRoot } from 'react-dom/client';
import { signInByPhone } from '../../src/account/testPerson.ts';
import { currentUserIdProvider } from '../../src/account/session/authController.ts';
import { CanvasStorage, type CanvasDocumentMeta } from '../../src/canvas/documents/canvasList.ts';
import { createCanvasDocument } from '../../src/canvas/documents/canvasLifecycle.ts';
import { picturesForPublishing } from '../../src/canvas/documents/picture/publishPictures.ts';
import { saveCheckpoint } from '../../src/canvas/documents/save.ts';
import { DraftStorage, emptyPost } from '../../src/community/works/post.ts';
import { PublishProgressCard } from '../../src/community/works/PublishProgressCard.tsx';
import { publishTaskManagerProvider } from '../../src/community/works/publishing.ts';
import { folders, joinPath, writeFile } from '../../src/core/files.ts';
import { pages } from '../../src/core/navigation.ts';
import { readPng, writePng } from '../../src/core/pixels/png.ts';
import { container } from '../../src/core/state.ts';
import { AppScreen } from '../../src/ui/AppScreen.tsx';
import '../../src/ui/theme.css';
import { connectBrowserHost } from '../../host/browser.ts';
import { watchFrames } from './frames.ts';
import { paintLayer } from './paintedLayer.ts';

const side = 2048;

connectBrowserHost();
await signInByPhone();
CanvasStorage.bindAccount(container.read(currentUserIdProvider)!);
// Written like the engine's own files, which are faster to read than the browser's.
const layers = await Promise.all(
  [1, 2].map(async (seed) => writePng(readPng(await paintLayer(side, seed))!)),
);
const canvases: CanvasDocumentMeta[] = [];
for (let index = 1; index <= 9; index += 1) canvases.push(await paintCanvas(index));
pages.push({ content: <PublishProgressCard /> });
document.querySelector<HTMLElement>('#root')!.style.height = '100%';
createRoot(document.querySelector('#root')!).render(<AppScreen />);

async function paintCanvas(index: number) {
  const canvas = await createCanvasDocument({
    name: `画布 ${index}`,
    source: 'bench',
    width: side,
    height: side,
  });
  const dirtyLayers = await Promise.all(
    layers.map(async (layer, place) => {
      const layerId = place + 1;
      const imagePath = joinPath(folders.temporary, 'bench', `${index}-${layerId}.png`);
      await writeFile(imagePath, layer);
      return { layerId, imagePath };
    }),
  );
  const layerStack = dirtyLayers.map(({ layerId }) => ({ layerId, imageWidth: side, imageHeight: side }));
  const previewImagePath = dirtyLayers[0]!.imagePath;
  const { saved } = await saveCheckpoint({ canvasId: canvas.id, layerStack, dirtyLayers, previewImagePath });
  if (!saved) throw new Error('A canvas could not be saved');
  return canvas;
}

async function publish() {
  let picks: Awaited<ReturnType<typeof picturesForPublishing>> = [];
  const preparing = await watchFrames(async () => {
    picks = await picturesForPublishing(canvases);
  });
  const sending = await watchFrames(async () => {
    const draft = (await DraftStorage.open())!;
    const blocks = await Promise.all(
      picks.map(async ({ path }, index) => {
        const imagePath = await draft.keepFile(path);
        const image = { imagePath, isZenvaAi: false, isFromStudio: true };
        return { type: 'image', id: `img_${index}`, ...image } as const;
      }),
    );
    await container
      .controller(publishTaskManagerProvider)
      .start(draft, { ...emptyPost, title: '九张画', blocks });
    await new Promise<void>((resolve, reject) => {
      const stop = container.listen(publishTaskManagerProvider, (task) => {
        if (task?.status !== 'success' && task?.status !== 'failed') return;
        stop();
        if (task.status === 'success') resolve();
        else reject(new Error(task.errorMessage));
      });
    });
  });
  return { preparing, sending };
}

Object.assign(window, { publish });
