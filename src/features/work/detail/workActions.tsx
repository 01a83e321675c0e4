import { MdOutlineIosShare } from 'react-icons/md';
import { currentUserIdProvider, isLoggedIn } from '../../../account/session/authController.ts';
import { openPublishEditor, openReportPage } from '../../../community/pageLinks.ts';
import { askToBlock } from '../../../community/people/block.tsx';
import { collectionControllerProvider } from '../../../community/works/collections.ts';
import { askToDeleteWork } from '../../../community/works/deleteWork.ts';
import { interactionControllerProvider } from '../../../community/works/interactions.ts';
import { RecommendTracker } from '../../../community/works/recommendTracker.ts';
import { container } from '../../../core/state.ts';
import { shareText } from '../../../media/sharing.ts';
import type { SharePosterData } from '../../../media/poster.ts';
import { workShareContent, workShareUrl } from '../../../media/shareContent.ts';
import { showShareSheet } from '../../../media/ShareSheet.tsx';
import type { WorkView } from './workDetail.ts';

const blocking = {
  description:
    '拉黑后，将不再向你展示该用户发布的内容，双方也无法继续关注或互动。你可以在“我的－黑名单”中解除拉黑。',
  doneText: '已拉黑该用户，相关内容已移除',
};

/** Opens the share sheet, with more actions for the author or for readers. */
export function ShareButton({ view, className }: { readonly view: WorkView; readonly className?: string }) {
  return (
    <button className={className} aria-label="分享" onClick={() => void share(view)}>
      <MdOutlineIosShare />
    </button>
  );
}

async function share(view: WorkView): Promise<void> {
  RecommendTracker.recordShare(Number(view.id));
  const me = container.read(currentUserIdProvider);
  const content = workShareContent({
    id: view.id,
    title: view.work?.title ?? view.title,
    authorName: view.authorName,
    thumbnail: view.coverUrl,
    sharerId: me,
  });
  if (!isLoggedIn()) {
    await shareText(content);
    return;
  }
  const id = Number(view.id);
  const isOwner = me === view.authorId;
  const author = { id: view.authorId, name: view.authorName, avatarUrl: view.authorAvatar };
  await showShareSheet({
    content,
    poster: posterOf(view) ?? 'loading',
    ...(isOwner
      ? { onEdit: () => openPublishEditor({ workId: id }), onDelete: () => askToDeleteWork(id) }
      : { onReport: () => openReportPage(view.id, 'work'), onBlock: () => askToBlock(author, blocking) }),
  });
}

/** The data of the share poster, with the latest counts. */
function posterOf({ work, authorName, authorAvatar, title }: WorkView): SharePosterData | undefined {
  if (!work) return undefined;
  const { likeCount, commentCount } = container.read(interactionControllerProvider).get(work.id) ?? work;
  const { collectCount } = container.read(collectionControllerProvider).get(work.id)?.value ?? work;
  return {
    kind: 'work',
    title,
    description: work.description ?? '',
    authorName,
    authorAvatar,
    images: work.resourceUrls.length > 0 ? work.resourceUrls : [work.coverUrl],
    likeCount,
    collectCount,
    commentCount,
    date: work.publishedAt ?? work.createdAt,
    link: workShareUrl(work.id),
  };
}
