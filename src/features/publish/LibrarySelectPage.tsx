import { useEffect, useState } from 'react';
import { MdCheck, MdClose, MdOutlineAddPhotoAlternate } from 'react-icons/md';
import { CanvasStorage, type CanvasDocumentMeta } from '../../canvas/documents/canvasList.ts';
import { CanvasThumbnailView } from '../../canvas/documents/picture/CanvasThumbnailView.tsx';
import { CanvasCompositeService } from '../../canvas/documents/picture/composite.ts';
import { readFile } from '../../core/files.ts';
import { AppLogger } from '../../core/log.ts';
import { openPublishEditor } from '../../core/navigation.ts';
import { containsAigcMetadata } from '../../media/aigcReader.ts';
import { pickImages } from '../../media/pickMedia.ts';
import type { LibraryPick, LibraryRequest } from '../../media/studioPicks.ts';
import { AppButton } from '../../ui/AppButton.tsx';
import { hideLoading, showLoading } from '../../ui/loading.tsx';
import { showOverlayToast } from '../../ui/notices.tsx';
import { AppPageFrame } from '../../ui/PageFrame.tsx';
import { EmptyView, LoadingView } from '../../ui/PagedList.tsx';
import { usePage } from '../../ui/PageStackView.tsx';
import styles from './LibrarySelectPage.module.css';

const mostPictures = 50;

/** Larger canvases are put together one after the other, for each takes much memory. */
const smallCanvas = 2048 ** 2;

interface LibrarySelectPageProps {
  /** Who has opened the page gets the pictures; without it they begin a new post. */
  readonly request: LibraryRequest | undefined;
}

/** The studio's canvases, to choose pictures from. */
export function LibrarySelectPage({ request }: LibrarySelectPageProps) {
  const { maxCount, isSingle = false } = request ?? { maxCount: mostPictures };
  const page = usePage();
  const [canvases, setCanvases] = useState<readonly CanvasDocumentMeta[]>();
  const [selected, setSelected] = useState<readonly CanvasDocumentMeta[]>([]);
  useEffect(() => {
    void CanvasCompositeService.cleanupExpiredPublishCache().catch(() => undefined);
    CanvasStorage.getCanvasListAsync().then(setCanvases, (error: unknown) => {
      AppLogger.error('[发布导入][PublishLibrarySelectPage] 加载本地作品失败', error);
      setCanvases([]);
    });
  }, []);

  const toggle = (canvas: CanvasDocumentMeta) => {
    if (selected.includes(canvas)) setSelected(selected.filter((other) => other !== canvas));
    else if (isSingle) setSelected([canvas]);
    else if (selected.length < maxCount) setSelected([...selected, canvas]);
    else showOverlayToast(`最多只能选择${maxCount}张图片`);
  };
  const confirm = async () => {
    const picks = await withProgress('正在导入作品', selected, pictureOf, isSmall(selected) ? 2 : 1);
    if (!page.isOpen) return;
    if (picks.length === 0) showOverlayToast('图层合并失败，请重试');
    else if (request) page.close(picks);
    else {
      page.close();
      await openPublishEditor({ items: picks });
    }
  };
  const uploadFromAlbum = async () => {
    const paths = await pickImages(mostPictures);
    if (paths.length === 0 || !page.isOpen) return;
    const picks = await withProgress('正在导入图片', paths, importPicture, 3);
    if (picks.length > 0 && page.isOpen) await openPublishEditor({ items: picks });
    else if (page.isOpen) showOverlayToast('图片无法打开，请换一张');
  };
  return (
    <AppPageFrame
      title="工作室"
      actions={
        !request && (
          <button className={styles.album} onClick={() => void uploadFromAlbum()}>
            <MdOutlineAddPhotoAlternate size={18} />
            从相册上传
          </button>
        )
      }
      bottom={
        canvases && canvases.length > 0 ? (
          <div className={styles.bottom}>
            {selected.length > 0 && (
              <div className={styles.strip}>
                {selected.map((canvas) => (
                  <div key={canvas.id} className={styles.thumb}>
                    <CanvasThumbnailView canvas={canvas} fit="cover" />
                    <button aria-label={`移除${canvas.name}`} onClick={() => toggle(canvas)}>
                      <MdClose />
                    </button>
                  </div>
                ))}
              </div>
            )}
            <AppButton enabled={selected.length > 0} onTap={confirm}>
              {request ? '确认' : '去发布'}
            </AppButton>
          </div>
        ) : undefined
      }
    >
      {!canvases && <LoadingView />}
      {canvases?.length === 0 && <EmptyView message={'暂无作品\n可以从相册上传或创建新画布'} top="20vh" />}
      <div className={styles.grid}>
        {canvases?.map((canvas) => {
          const place = selected.indexOf(canvas);
          return (
            <button
              key={canvas.id}
              className={styles.tile}
              aria-label={canvas.name}
              aria-pressed={place >= 0}
              onClick={() => toggle(canvas)}
            >
              <CanvasThumbnailView canvas={canvas} fit="cover" />
              <span className={styles.badge} data-on={place >= 0 || undefined}>
                {place >= 0 && (isSingle ? <MdCheck /> : place + 1)}
              </span>
            </button>
          );
        })}
      </div>
    </AppPageFrame>
  );
}

const isSmall = (canvases: readonly CanvasDocumentMeta[]) =>
  canvases.every(({ width, height }) => width * height <= smallCanvas);

/** Makes a picture of each item, some at a time, and leaves out what fails. The result keeps their order. */
async function withProgress<T>(
  label: string,
  items: readonly T[],
  make: (item: T) => Promise<LibraryPick | undefined>,
  workers: number,
): Promise<readonly LibraryPick[]> {
  const made: (LibraryPick | undefined)[] = [];
  let next = 0;
  let done = 0;
  const tell = () => showLoading(`${label} ${done}/${items.length}\n请稍候...`);
  const work = async () => {
    while (next < items.length) {
      const index = next;
      next += 1;
      made[index] = await make(items[index]!).catch((error: unknown) => {
        AppLogger.error(`[发布导入][PublishLibrarySelectPage] 处理单张图片失败 index=${index}`, error);
        return undefined;
      });
      done += 1;
      tell();
    }
  };
  tell();
  await Promise.all(Array.from({ length: workers }, work));
  hideLoading();
  return made.filter((pick) => pick !== undefined);
}

async function pictureOf(canvas: CanvasDocumentMeta): Promise<LibraryPick | undefined> {
  const path = await CanvasCompositeService.compositeToFile(canvas);
  const { name: title, width, height } = canvas;
  return path === undefined ? undefined : { path, title, width, height, isZenvaAi: true };
}

async function importPicture(path: string): Promise<LibraryPick> {
  const file = (await readFile(path))!;
  const { width, height } = await createImageBitmap(file);
  return { path, title: '', width, height, isZenvaAi: await containsAigcMetadata(file) };
}
