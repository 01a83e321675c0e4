import { useEffect, useState } from 'react';
import { MdCheck, MdClose, MdOutlineAddPhotoAlternate } from 'react-icons/md';
import { CanvasStorage, type CanvasDocumentMeta } from '../../canvas/documents/canvasList.ts';
import { CanvasThumbnailView } from '../../canvas/documents/picture/CanvasThumbnailView.tsx';
import { CanvasCompositeService } from '../../canvas/documents/picture/composite.ts';
import { picturesForPublishing } from '../../canvas/documents/picture/publishPictures.ts';
import { openPublishEditor } from '../../community/pageLinks.ts';
import { AppLogger } from '../../core/log.ts';
import { pickImages } from '../../media/pickMedia.ts';
import { librarySelectPage, type LibraryRequest } from '../../media/studioPicks.ts';
import { AppButton } from '../../ui/AppButton.tsx';
import { showOverlayToast } from '../../ui/notices.tsx';
import { AppPageFrame } from '../../ui/PageFrame.tsx';
import { EmptyView, LoadingView } from '../../ui/PagedList.tsx';
import { usePage } from '../../ui/PageStackView.tsx';
import styles from './LibrarySelectPage.module.css';

const maxPictures = 50;

interface LibrarySelectPageProps {
  /** Without a request, the chosen pictures start a new post. */
  readonly request: LibraryRequest | undefined;
}

/** Lets the user pick canvases from the studio. */
export function LibrarySelectPage({ request }: LibrarySelectPageProps) {
  const { maxCount, isSingle = false } = request ?? { maxCount: maxPictures };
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
  /** The post has the selected canvases, then the photos. */
  const goOn = async (photos: readonly string[] = []) => {
    const picks = selected.length > 0 ? await picturesForPublishing(selected) : [];
    if (!page.isOpen || picks.length + photos.length === 0) return;
    if (request) librarySelectPage.close(page, picks);
    else {
      page.close();
      await openPublishEditor({ items: [...picks, ...photos.map((path) => ({ path }))] });
    }
  };
  const uploadFromAlbum = async () => {
    if (selected.length === maxPictures) return showOverlayToast(`最多只能选择${maxPictures}张图片`);
    const photos = await pickImages(maxPictures - selected.length);
    if (photos.length > 0) await goOn(photos);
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
                {selected.map((canvas, place) => (
                  <div key={canvas.id} className={styles.thumb}>
                    <CanvasThumbnailView canvas={canvas} fit="cover" />
                    {!isSingle && <span className={styles.place}>{place + 1}</span>}
                    <button aria-label={`移除${canvas.name}`} onClick={() => toggle(canvas)}>
                      <MdClose />
                    </button>
                  </div>
                ))}
              </div>
            )}
            <AppButton enabled={selected.length > 0} onTap={() => goOn()}>
              {request ? '确认' : '去发布'}
            </AppButton>
          </div>
        ) : undefined
      }
    >
      {!canvases && <LoadingView />}
      {canvases?.length === 0 && (
        <EmptyView
          message={request ? '暂无作品' : '暂无作品\n可以从相册上传或创建新画布'}
          top="20vh"
          {...(!request && { actionLabel: '从相册上传', onAction: uploadFromAlbum })}
        />
      )}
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
