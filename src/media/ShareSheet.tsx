import type { ReactNode } from 'react';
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
import { usePage } from '../ui/PageStackView.tsx';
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
export async function showShareSheet(options: ShareSheetOptions): Promise<void> {
  const run = (await showSheet(<ShareSheet {...options} />)) as (() => unknown) | undefined;
  await run?.();
}

function ShareSheet({ content, poster, editLabel = '编辑', ...actions }: ShareSheetOptions) {
  const { onEdit, onDelete, onReport, onBlock, onUnblock } = actions;
  return (
    <Sheet title="分享到">
      <div className={styles.row}>
        <Entry icon={momentsIcon} label="朋友圈" onTap={() => shareToWeChat('timeline', content)} />
        <Entry icon={wechatIcon} label="微信好友" onTap={() => shareToWeChat('session', content)} />
        <Entry icon={qqIcon} label="QQ好友" onTap={() => shareToQQ(0, content)} />
        <Entry icon={qzoneIcon} label="QQ空间" onTap={() => shareToQQ(1, content)} />
      </div>
      <div className={styles.row}>
        <Entry icon={<MdLink />} label="复制链接" onTap={() => copyLink(content)} />
        {poster && <Entry icon={<MdImage />} label="生成分享图" onTap={() => showPoster(poster)} />}
        {onEdit && <Entry icon={<MdEdit />} label={editLabel} onTap={onEdit} />}
        {onDelete && <Entry icon={<MdDeleteOutline />} label="删除" onTap={onDelete} />}
        {onReport && <Entry icon={<MdOutlineFlag />} label="举报" onTap={onReport} />}
        {onBlock && <Entry icon={<MdBlock />} label="拉黑" onTap={onBlock} />}
        {onUnblock && <Entry icon={<MdOutlinePersonAddAlt />} label="解除拉黑" onTap={onUnblock} />}
        <Entry icon={<MdMoreHoriz />} label="更多" onTap={() => shareText(content)} />
      </div>
    </Sheet>
  );
}

/** The same kind of sheet with any other actions. */
export async function showEntrySheet(title: string, entries: readonly ShareEntryProps[]): Promise<void> {
  const run = (await showSheet(
    <Sheet title={title}>
      <div className={styles.row}>
        {entries.map((entry) => (
          <Entry key={entry.label} {...entry} />
        ))}
      </div>
    </Sheet>,
  )) as (() => unknown) | undefined;
  await run?.();
}

const Sheet = ({ title, children }: { readonly title: string; readonly children: ReactNode }) => (
  <div className={styles.sheet}>
    <div className={styles.handle} />
    <h2 className={styles.title}>{title}</h2>
    {children}
  </div>
);

/** Closes the sheet before it runs the action. */
function Entry({ icon, label, onTap }: ShareEntryProps) {
  const page = usePage();
  return <ShareEntry icon={icon} label={label} onTap={() => page.close(onTap)} />;
}

async function copyLink(content: ShareContent): Promise<void> {
  if (await copyShareLink(content)) showIconToast('链接复制成功~~\n和朋友一起分享吧', <MdLink size={44} />);
}

async function showPoster(poster: SharePosterData | 'loading'): Promise<void> {
  if (poster === 'loading') showOverlayToast('分享图数据加载中，请稍后重试');
  else await showSheet(<PosterSheet poster={poster} />, { barrier: '#00000099' });
}
