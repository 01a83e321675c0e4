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
import { copyShareLink, shareText, shareToQQ, shareToWeChat } from './channels.ts';
import type { SharePosterData } from './poster.ts';
import type { ShareContent } from './shareContent.ts';
import styles from './ShareSheet.module.css';

const PosterSheet = onDemand(async () => (await import('./PosterSheet.tsx')).PosterSheet);

export interface ShareSheetOptions {
  readonly content: ShareContent;
  /** What the shared picture shows; "loading" until the page knows it, nothing where there is none. */
  readonly poster?: SharePosterData | 'loading';
  /** The page's own actions, in this order; each is offered where it is given. */
  readonly onEdit?: (() => unknown) | undefined;
  readonly editLabel?: string;
  readonly onDelete?: (() => unknown) | undefined;
  readonly onReport?: (() => unknown) | undefined;
  readonly onBlock?: (() => unknown) | undefined;
  readonly onUnblock?: (() => unknown) | undefined;
}

/** Offers all ways to share something, and what else can be done with it. */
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
        {onUnblock && <Entry icon={<MdOutlinePersonAddAlt />} label="移出黑名单" onTap={onUnblock} />}
        <Entry icon={<MdMoreHoriz />} label="更多" onTap={() => shareText(content)} />
      </div>
    </Sheet>
  );
}

/** Offers what can be done with something that isn't shared. */
export async function showEntrySheet(title: string, entries: readonly EntryProps[]): Promise<void> {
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

interface EntryProps {
  /** The address of a picture, or a symbol. */
  readonly icon: ReactNode;
  readonly label: string;
  /** Runs when the sheet has been closed. */
  readonly onTap: () => unknown;
}

function Entry({ icon, label, onTap }: EntryProps) {
  const page = usePage();
  return <ShareEntry icon={icon} label={label} onTap={() => page.close(onTap)} />;
}

/** A round symbol with its name below. */
export function ShareEntry({ icon, label, onTap }: EntryProps) {
  return (
    <button className={styles.entry} onClick={onTap}>
      <span className={styles.icon}>{typeof icon === 'string' ? <img src={icon} alt="" /> : icon}</span>
      {label}
    </button>
  );
}

async function copyLink(content: ShareContent): Promise<void> {
  if (await copyShareLink(content)) showIconToast('链接复制成功~~\n和朋友一起分享吧', <MdLink size={44} />);
}

async function showPoster(poster: SharePosterData | 'loading'): Promise<void> {
  if (poster === 'loading') showOverlayToast('分享图数据加载中，请稍后重试');
  else await showPosterSheet(poster);
}

/** Shows the picture by which something is shared, and the ways to send it. */
async function showPosterSheet(poster: SharePosterData): Promise<void> {
  await showSheet(<PosterSheet poster={poster} />, { barrier: '#00000099' });
}
