import { openTemporaryFolder, readFile } from '../core/files.ts';
import { gallery, type PickedFile } from '../core/host/gallery.ts';
import { showUploadSourceSheet } from '../ui/dialogs.tsx';
import { showLoading } from '../ui/loading.tsx';
import { showFailure, showOverlayToast } from '../ui/notices.tsx';
import { ensurePhotoPermission } from './album.ts';
import { pickFromStudio } from './studioPicks.ts';

/*
 * Lets users choose pictures and videos. Chosen files are copied at once. The copies are deleted with the tab, so copy
 * what must last longer.
 */

let folder: Promise<{ readonly path: string }> | undefined;

/** A folder for files that come into the app or leave it. It is deleted with the tab. */
export async function temporaryFolder(): Promise<string> {
  folder ??= openTemporaryFolder();
  return (await folder).path;
}

/** Lets the user choose files from the album. Resolves to an empty list if they cancel, or on failure. */
export async function pickFromAlbum(maxCount: number, allowsVideos = false): Promise<readonly PickedFile[]> {
  return (await openAlbum(maxCount, allowsVideos)) ?? [];
}

/**
 * Like `pickFromAlbum`, but resolves to undefined on failure, after telling the user why. An empty list always means
 * that they have cancelled.
 */
export async function openAlbum(
  maxCount: number,
  allowsVideos = false,
): Promise<readonly PickedFile[] | undefined> {
  if (!(await ensurePhotoPermission())) return undefined;
  const [measure, kind] = allowsVideos ? ['个', '文件'] : ['张', '图片'];
  let endWaiting = () => {};
  const endNews = gallery.answer({
    copied({ done, total, isCut }) {
      endWaiting = showLoading(`正在导入${kind} ${done}/${total}\n请稍候...`);
      if (isCut && done === total) showOverlayToast(`只添加了前${total}${measure}${kind}，其余的超出了上限`);
    },
  });
  try {
    const request = { maxCount, allowsVideos, folder: await temporaryFolder() };
    return await gallery.call('pick', request, { timeout: Infinity });
  } catch (error) {
    showFailure('图片没有添加', error);
    return undefined;
  } finally {
    endNews();
    endWaiting();
  }
}

/** Lets the user choose pictures from the album. Resolves to their paths. */
export async function pickImages(maxCount: number): Promise<readonly string[]> {
  return (await pickFromAlbum(maxCount)).map(({ path }) => path);
}

/** Whether the whole picture can be decoded. Uploads refuse damaged ones. */
export async function isReadable(file: Blob): Promise<boolean> {
  const picture = await createImageBitmap(file).catch(() => undefined);
  picture?.close();
  return picture !== undefined;
}

/** Drops damaged pictures, and tells the user. The form that they belong to could never be sent. */
export async function readableImages(paths: readonly string[]): Promise<readonly string[]> {
  const readable: string[] = [];
  // One by one: decoded photos are large.
  for (const path of paths) {
    const file = await readFile(path);
    if (file && (await isReadable(file))) readable.push(path);
  }
  if (readable.length < paths.length) showOverlayToast('已跳过无法读取的图片');
  return readable;
}

/** Lets the user choose pictures from the studio or the album. Resolves to their paths. */
export function chooseImages(maxCount: number): Promise<readonly string[]> {
  return new Promise((resolve, reject) => {
    const onStudio = () =>
      pickFromStudio({ maxCount, isSingle: maxCount === 1 })
        .then((picks) => resolve(picks.map(({ path }) => path).slice(0, maxCount)))
        .catch(reject);
    const onAlbum = () => pickImages(maxCount).then(resolve, reject);
    showUploadSourceSheet({ onStudio, onAlbum }).then((hasChosen) => !hasChosen && resolve([]), reject);
  });
}
