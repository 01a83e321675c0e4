import { openTemporaryFolder } from '../core/files.ts';
import { gallery, type PickedFile } from '../core/host/gallery.ts';
import { showUploadSourceSheet } from '../ui/dialogs.tsx';
import { showLoading } from '../ui/loading.tsx';
import { showFailure, showOverlayToast } from '../ui/notices.tsx';
import { ensurePhotoPermission } from './album.ts';
import { pickFromStudio } from './studioPicks.ts';

/*
 * Pictures and films that people choose. What they choose is copied at once; the copies stay as long as this tab, and
 * who wants to keep one for longer copies it on.
 */

let pickedFiles: Promise<{ readonly path: string }> | undefined;

/** Where files lie that come into the app or leave it, as long as this tab. */
export async function folderOfPicked(): Promise<string> {
  pickedFiles ??= openTemporaryFolder();
  return (await pickedFiles).path;
}

/** Has the person choose from the album, after asking for leave; nothing where they choose nothing, or can't. */
export async function pickFromAlbum(maxCount: number, allowsVideos = false): Promise<readonly PickedFile[]> {
  return (await openAlbum(maxCount, allowsVideos)) ?? [];
}

/**
 * The same for those who have a word for who chooses nothing: `undefined` where the album stays closed or the device has
 * no room for the copies, of which the person has been told.
 */
export async function openAlbum(
  maxCount: number,
  allowsVideos = false,
): Promise<readonly PickedFile[] | undefined> {
  if (!(await ensurePhotoPermission())) return undefined;
  const kind = allowsVideos ? '个文件' : '张图片';
  let endWaiting = () => {};
  const endNews = gallery.answer({
    copied({ done, total, isCut }) {
      endWaiting = showLoading(`正在导入${kind.slice(1)} ${done}/${total}\n请稍候...`);
      if (isCut && done === total) showOverlayToast(`只添加了前${total}${kind}，其余的超出了上限`);
    },
  });
  try {
    const request = { maxCount, allowsVideos, folder: await folderOfPicked() };
    return await gallery.call('pick', request, { timeout: Infinity });
  } catch (error) {
    showFailure('图片没有添加', error);
    return undefined;
  } finally {
    endNews();
    endWaiting();
  }
}

/** The paths of pictures from the album. */
export async function pickImages(maxCount: number): Promise<readonly string[]> {
  return (await pickFromAlbum(maxCount)).map(({ path }) => path);
}

/** Asks where pictures come from, and has the person choose them there. Answers their paths. */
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
