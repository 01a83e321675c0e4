import { MdDeleteOutline } from 'react-icons/md';
import { currentUserIdProvider } from '../../account/session/authController.ts';
import type { SavedDraft } from '../../community/drafts.ts';
import { imagesOf, DraftStorage, readDraftPayload } from '../../community/works/post.ts';
import { AppEventBus } from '../../core/events.ts';
import { fileExists } from '../../core/files.ts';
import {
  formatShortDate,
  parseDateTime,
  parseIntLenient,
  textOrEmpty,
  twoDigits,
} from '../../core/format.ts';
import { openPublishEditor } from '../../core/navigation.ts';
import { container, controllerProvider } from '../../core/state.ts';
import { PagedListController, type PagedListState } from '../../data/pagedList.ts';
import type { ApiResult, CursorPage } from '../../data/repository.ts';
import { AppCachedImage } from '../../ui/AppImage.tsx';
import { showConfirmDialog } from '../../ui/dialogs.tsx';
import { useValue } from '../../ui/hooks.ts';
import { PressScaleWrapper } from '../../ui/motion.tsx';
import { showOverlayToast } from '../../ui/notices.tsx';
import { EmptyView, PagedList } from '../../ui/PagedList.tsx';
import { Refusal, submit } from '../../ui/submit.ts';
import { coverHeightForAspect, useLayout } from '../../ui/theme.ts';
import styles from './DraftsTab.module.css';

/** The posts that the person has put aside on this device. */
class MineDraftsController extends PagedListController<SavedDraft> {
  protected override readonly owner = currentUserIdProvider;

  constructor() {
    super({ tag: '草稿箱', name: 'MineDraftsController', refreshFailure: '草稿读取失败，请重试' });
  }

  override build(): PagedListState<SavedDraft> {
    this.ref.onDispose(AppEventBus.listen(DraftStorage.changed, () => void this.restart()));
    return super.build();
  }

  protected override async fetchPage(): Promise<ApiResult<CursorPage<SavedDraft>>> {
    return { success: true, data: { items: await DraftStorage.list(), nextCursor: 0, body: {} } };
  }

  protected override itemsOf({ items }: CursorPage<SavedDraft>): readonly SavedDraft[] {
    return items;
  }

  protected override keyOf({ id }: SavedDraft): string {
    return id;
  }
}

export const mineDraftsControllerProvider = controllerProvider(
  'mineDraftsControllerProvider',
  () => new MineDraftsController(),
);

const keyOf = ({ id }: SavedDraft) => id;

const coverOf = ({ content }: SavedDraft) => ({
  width: parseIntLenient(content.coverWidth) ?? 0,
  height: parseIntLenient(content.coverHeight) ?? 0,
});

/** Below the cover, in pixels. */
const textsHeight = 62;

export function DraftsTab({ onPublish }: { readonly onPublish: () => unknown }) {
  const layout = useLayout();
  const list = useValue(mineDraftsControllerProvider);
  const drafts = container.controller(mineDraftsControllerProvider);
  return (
    <>
      {list.items.length > 0 && (
        <p className={styles.notice}>草稿仅保存在本设备，卸载应用或更换设备后将无法恢复</p>
      )}
      <PagedList
        list={list}
        onRefresh={() => drafts.refresh()}
        onLoadMore={() => drafts.loadMore()}
        keyOf={keyOf}
        heightOf={(draft, index) => coverHeightForAspect(layout, coverOf(draft), index) + textsHeight}
        empty={
          <EmptyView
            message="还没有编辑的内容呢，快来分享你的作品吧~"
            actionLabel="去发布"
            onAction={onPublish}
            top="24px"
          />
        }
      >
        {drawDraft}
      </PagedList>
    </>
  );
}

const drawDraft = (draft: SavedDraft, index: number) => <DraftCard draft={draft} index={index} />;

function DraftCard({ draft, index }: { readonly draft: SavedDraft; readonly index: number }) {
  const layout = useLayout();
  const { id, content, updatedAt } = draft;
  const title = textOrEmpty(content.title).trim() || '未命名草稿';
  const cover = textOrEmpty(content.coverPath);
  return (
    <PressScaleWrapper label={title} onTap={() => openDraftIfIntact(draft)}>
      <div className={styles.card}>
        <div className={styles.cover} style={{ height: coverHeightForAspect(layout, coverOf(draft), index) }}>
          {cover !== '' && <AppCachedImage url={cover} />}
        </div>
        <h3>{title}</h3>
        <footer>
          {layout.isExpanded && '最后保存时间：'}
          {formatDraftTime(updatedAt)}
          <button aria-label={`删除${title}`} onClick={() => void askToDelete(id)}>
            <MdDeleteOutline />
          </button>
        </footer>
      </div>
    </PressScaleWrapper>
  );
}

function formatDraftTime(text: string): string {
  const time = parseDateTime(text);
  if (!time) return text;
  return `${formatShortDate(time)} ${twoDigits(time.getHours())}:${twoDigits(time.getMinutes())}`;
}

async function openDraftIfIntact({ id, content }: SavedDraft): Promise<void> {
  const paths = imagesOf(readDraftPayload(content)).map(({ imagePath }) => imagePath);
  const files = paths.filter((path) => path.startsWith('/'));
  const areThere = await Promise.all(files.map(fileExists));
  // One that is missing says so in the editor, where it can be replaced.
  if (files.length > 0 && !areThere.includes(true)) showOverlayToast('草稿图片已丢失，无法继续编辑');
  else await openPublishEditor({ draftId: id });
}

async function askToDelete(id: string): Promise<void> {
  const isSure = await showConfirmDialog({
    title: '删除草稿',
    content: '确定删除该草稿吗？',
    confirmText: '确定',
    cancelButtonType: 'light',
  });
  if (!isSure) return;
  const isDone = await submit({ waiting: '删除中...', problem: '删除失败，请重试' }, async () => {
    if (!(await DraftStorage.delete(id))) throw new Refusal('这篇草稿正在别处编辑或发布，请稍后再试');
    return true;
  });
  if (isDone) showOverlayToast('已删除');
}
