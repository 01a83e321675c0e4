import { useEffect, useRef, useState } from 'react';
import { MdClose, MdFileDownload } from 'react-icons/md';
import qqIcon from '../assets/provider-qq.svg';
import wechatIcon from '../assets/provider-wechat.svg';
import momentsIcon from '../assets/share-moments.svg';
import qzoneIcon from '../assets/share-qzone.svg';
import { writePassingFile } from '../core/files.ts';
import { AppLogger } from '../core/log.ts';
import { LoadingSpinner } from '../ui/LoadingSpinner.tsx';
import { showOverlayToast } from '../ui/notices.tsx';
import { usePage } from '../ui/PageStackView.tsx';
import { submit } from '../ui/submit.ts';
import { ensurePhotoPermission, ShareImageService } from './album.ts';
import { sharePosterToQQ, sharePosterToWeChat } from './sharing.ts';
import { temporaryFolder } from './pickMedia.ts';
import { drawPoster, type SharePosterData } from './poster.ts';
import { ShareEntry } from './ShareEntry.tsx';
import styles from './ShareSheet.module.css';

/** Previews the poster and offers ways to share it. */
export function PosterSheet({ poster }: { readonly poster: SharePosterData }) {
  const page = usePage();
  const isBusy = useRef(false);
  const [picture, setPicture] = useState<{ readonly file: Blob; readonly url: string }>();
  const [attempt, setAttempt] = useState(0);
  const [hasFailed, setHasFailed] = useState(false);

  useEffect(() => {
    let url: string | undefined;
    let isWanted = true;
    drawPoster(poster).then(
      (file) => {
        if (!isWanted) return;
        url = URL.createObjectURL(file);
        setPicture({ file, url });
      },
      (error: unknown) => {
        AppLogger.error('[分享海报][PosterSheet] 生成海报失败', error);
        if (isWanted) setHasFailed(true);
      },
    );
    return () => {
      isWanted = false;
      if (url !== undefined) URL.revokeObjectURL(url);
    };
  }, [poster, attempt]);

  /** Ignores further taps until the action has finished. */
  const once = (action: (file: Blob) => Promise<void>) => async () => {
    if (isBusy.current) return;
    if (!picture) {
      showOverlayToast(hasFailed ? '生成海报失败，请重试' : '生成海报中...');
      return;
    }
    isBusy.current = true;
    try {
      await action(picture.file);
    } finally {
      isBusy.current = false;
    }
  };
  const send = (share: (path: string) => Promise<void>) =>
    once(async (file) => {
      const path = `${await temporaryFolder()}/canvas_share_${Date.now()}.png`;
      await writePassingFile(path, file);
      page.close();
      await share(path);
    });
  const save = once(async (file) => {
    if (!(await ensurePhotoPermission())) return;
    const problem = '保存失败，请稍后重试';
    const isSaved = await submit({ waiting: '保存中...', problem }, () =>
      ShareImageService.saveImageBytesToAlbum(file),
    );
    if (isSaved !== undefined) showOverlayToast(isSaved ? '已保存到相册' : problem);
  });
  return (
    <div className={styles.poster}>
      <div className={styles.preview}>
        {picture && <img src={picture.url} alt={`${poster.title}的分享图`} />}
        {!picture && !hasFailed && <LoadingSpinner size={32} color="#fff" label="生成海报中" />}
        {hasFailed && (
          <button
            onClick={() => {
              setHasFailed(false);
              setAttempt(attempt + 1);
            }}
          >
            生成海报失败，点击重试
          </button>
        )}
      </div>
      <div className={styles.sheet}>
        <div className={styles.handle} />
        <div className={styles.posterTitle}>
          <h2 className={styles.title}>分享到</h2>
          <button aria-label="关闭" onClick={() => page.leave()}>
            <MdClose />
          </button>
        </div>
        <div className={styles.row}>
          <ShareEntry
            icon={wechatIcon}
            label="微信好友"
            onTap={send((path) => sharePosterToWeChat('session', path))}
          />
          <ShareEntry
            icon={momentsIcon}
            label="朋友圈"
            onTap={send((path) => sharePosterToWeChat('timeline', path))}
          />
          <ShareEntry icon={qqIcon} label="QQ好友" onTap={send((path) => sharePosterToQQ(0, path))} />
          <ShareEntry icon={qzoneIcon} label="QQ空间" onTap={send((path) => sharePosterToQQ(1, path))} />
          <ShareEntry icon={<MdFileDownload />} label="保存到相册" onTap={save} />
        </div>
      </div>
    </div>
  );
}
