import {
  MdBlock,
  MdDeleteOutline,
  MdEdit,
  MdImage,
  MdLink,
  MdMoreHoriz,
  MdOutlineFlag,
  MdOutlinePersonAddAlt,
} from 'react-icons/md';
import qqIcon from '../assets/provider-qq.svg';
import wechatIcon from '../assets/provider-wechat.svg';
import momentsIcon from '../assets/share-moments.svg';
import qzoneIcon from '../assets/share-qzone.svg';
import { showSheet } from '../ui/dialogs.tsx';
import { showIconToast, showOverlayToast } from '../ui/notices.tsx';
import { onDemand } from '../ui/onDemand.tsx';
import { copyShareLink, shareText, shareToQQ, shareToWeChat } from './sharing.ts';
import type { SharePosterData } from './poster.ts';
import type { ShareContent } from './shareContent.ts';
import { ShareEntry, type ShareEntryProps } from './ShareEntry.tsx';
import styles from './ShareSheet.module.css';

const PosterSheet = onDemand(async () => (await import('./PosterSheet.tsx')).PosterSheet);

interface ShareSheetOptions {
  readonly content: ShareContent;
  /** The content of the share poster, or "loading" until the page has it. Without it, no poster is offered. */
  readonly poster?: SharePosterData | 'loading';
  /** The page's own actions, shown in this order. */
  readonly onEdit?: (() => unknown) | undefined;
  readonly editLabel?: string;
  readonly onDelete?: (() => unknown) | undefined;
  readonly onReport?: (() => unknown) | undefined;
  readonly onBlock?: (() => unknown) | undefined;
  readonly onUnblock?: (() => unknown) | undefined;
}

/** Offers ways to share something, and other actions. */
export function showShareSheet(options: ShareSheetOptions): Promise<void> {
  const { content, poster, editLabel = '编辑', onEdit, onDelete, onReport, onBlock, onUnblock } = options;
  return showEntrySheet(
    '分享到',
    [
      { icon: momentsIcon, label: '朋友圈', onTap: () => shareToWeChat('timeline', content) },
      { icon: wechatIcon, label: '微信好友', onTap: () => shareToWeChat('session', content) },
      { icon: qqIcon, label: 'QQ好友', onTap: () => shareToQQ(0, content) },
      { icon: qzoneIcon, label: 'QQ空间', onTap: () => shareToQQ(1, content) },
    ],
    [
      { icon: <MdLink />, label: '复制链接', onTap: () => copyLink(content) },
      poster && { icon: <MdImage />, label: '生成分享图', onTap: () => showPoster(poster) },
      onEdit && { icon: <MdEdit />, label: editLabel, onTap: onEdit },
      onDelete && { icon: <MdDeleteOutline />, label: '删除', onTap: onDelete },
      onReport && { icon: <MdOutlineFlag />, label: '举报', onTap: onReport },
      onBlock && { icon: <MdBlock />, label: '拉黑', onTap: onBlock },
      onUnblock && { icon: <MdOutlinePersonAddAlt />, label: '解除拉黑', onTap: onUnblock },
      { icon: <MdMoreHoriz />, label: '更多', onTap: () => shareText(content) },
    ],
  );
}

/** The same kind of sheet with any other actions. Closes before it runs the chosen one. */
export async function showEntrySheet(
  title: string,
  ...rows: readonly (readonly (ShareEntryProps | undefined)[])[]
): Promise<void> {
  const run = await showSheet<() => unknown>(({ close }) => (
    <div className={styles.sheet}>
      <div className={styles.handle} />
      <h2 className={styles.title}>{title}</h2>
      {rows.map((row, index) => (
        <div key={index} className={styles.row}>
          {row.map(
            (entry) => entry && <ShareEntry key={entry.label} {...entry} onTap={() => close(entry.onTap)} />,
          )}
        </div>
      ))}
    </div>
  ));
  await run?.();
}

async function copyLink(content: ShareContent): Promise<void> {
  if (await copyShareLink(content)) showIconToast('链接复制成功~~\n和朋友一起分享吧', <MdLink size={44} />);
}

async function showPoster(poster: SharePosterData | 'loading'): Promise<void> {
  if (poster === 'loading') showOverlayToast('分享图数据加载中，请稍后重试');
  else await showSheet(<PosterSheet poster={poster} />, { barrier: '#00000099' });
}
