import { imagesOf, DraftStorage, readDraftPayload } from '../../community/works/post.ts';
import { textOrEmpty } from '../../core/format.ts';
import { AppLogger } from '../../core/log.ts';
import { openPublishEditor } from '../../core/navigation.ts';
import { AppCachedImage } from '../../ui/AppImage.tsx';
import { showConfirmDialog } from '../../ui/dialogs.tsx';
import { showOverlayNotice, showOverlayToast } from '../../ui/notices.tsx';
import styles from './unfinished.module.css';

/**
 * After a start: what was being written, or sent, when the app ended is put among the drafts, and the person may go on
 * with the latest of it.
 */
export async function offerGhostDraftRecovery(): Promise<void> {
  const [latest, ...others] = await DraftStorage.takeUnfinished();
  for (const [draft, content] of others) {
    await draft.save(content);
    await draft.close();
  }
  if (!latest) return;
  const [draft, content] = latest;
  try {
    const answer = await askToGoOn(content);
    if (answer === undefined) {
      await draft.close();
      return;
    }
    await draft.save(content);
    await draft.close();
    if (answer) await openPublishEditor({ draftId: draft.id });
    else showOverlayNotice('已存入草稿箱');
  } catch (error) {
    AppLogger.error('[幽灵草稿][offerGhostDraftRecovery] 草稿恢复失败', error);
    await draft.leave();
    showOverlayToast('草稿暂时无法恢复，下次启动时会再试');
  }
}

function askToGoOn(content: Parameters<typeof readDraftPayload>[0]): Promise<boolean | undefined> {
  const post = readDraftPayload(content);
  const images = imagesOf(post);
  const sent = images.filter(({ imageUrl }) => imageUrl !== undefined).length;
  const wasSending = post.requestId !== undefined;
  return showConfirmDialog({
    title: '继续编辑作品吗？',
    contentView: (
      <div className={styles.post}>
        {images[0] && <AppCachedImage url={images[0].imagePath} />}
        <p>{textOrEmpty(content.title).trim() || '未命名草稿'}</p>
        {wasSending && <small>{`上次发布被中断，已上传 ${sent}/${images.length} 张图片`}</small>}
      </div>
    ),
    confirmText: '去编辑',
    cancelText: '存草稿',
    closeText: '放弃',
    barrierDismissible: false,
    backDismissible: false,
  });
}
