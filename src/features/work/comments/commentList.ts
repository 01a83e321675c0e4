import { currentUserIdProvider, authControllerProvider } from '../../../account/session/authController.ts';
import {
  InteractionRepository,
  interactionControllerProvider,
  turnTo,
} from '../../../community/works/interactions.ts';
import { TrackingService } from '../../../core/analytics.ts';
import { readFile } from '../../../core/files.ts';
import { AppLogger } from '../../../core/log.ts';
import { container, Controller, controllerProvider, family } from '../../../core/state.ts';
import { PagedListController, type PagedListState } from '../../../data/pagedList.ts';
import type { ApiResult, Cursor, CursorPage } from '../../../data/repository.ts';
import { UploadService } from '../../../data/upload.ts';
import { showOverlayToast } from '../../../ui/notices.tsx';
import { CommentRepository, type CommentItem, type ReplyItem } from './comments.ts';
import { forgetUnsent, keepUnsent, readUnsent, type UnsentComment } from './unsent.ts';

/** The comment that a page was opened for: a reply is found in the thread of its parent. */
interface CommentHighlight {
  readonly commentId?: number | undefined;
  readonly parentId?: number | undefined;
}

class CommentHighlightController extends Controller<CommentHighlight> {
  override build(): CommentHighlight {
    return {};
  }

  pointAt(target: CommentHighlight): void {
    this.state = target;
  }
}

export const commentHighlightProvider = family((workId: number) =>
  controllerProvider(`commentHighlightProvider(${workId})`, () => new CommentHighlightController()),
);

const commentsOnPage = 20;
const repliesOnPage = 5;

/** What somebody has written, and whom it answers. */
export interface CommentDraft {
  readonly content: string;
  /** Paths of files, or addresses of pictures that are uploaded already. */
  readonly images: readonly string[];
  /** The comment that the thread began with; 0 begins one. */
  readonly parentId: number;
  readonly replyTo?: UnsentComment['replyTo'];
}

/** Comments written here carry such ids until the service has given them theirs. */
const temporaryIds = { last: 0 };

function nextTemporaryId(): number {
  temporaryIds.last = Math.min(temporaryIds.last - 1, -Date.now());
  return temporaryIds.last;
}

/** The comments of a work with all that belongs to them: their likes, their replies, and what is still on its way. */
class CommentListController extends PagedListController<CommentItem> {
  readonly #workId: number;
  readonly #liking = new Set<number>();
  /** Of those that the service hasn't confirmed, by their temporary ids. */
  readonly #drafts = new Map<number, UnsentComment>();

  constructor(workId: number) {
    super({
      tag: '作品详情评论',
      name: 'CommentListController',
      subject: `作品ID: ${workId}`,
      refreshFailure: '评论加载失败，请重试',
    });
    this.#workId = workId;
  }

  override build(): PagedListState<CommentItem> {
    this.ref.watch(currentUserIdProvider);
    void this.#restoreUnsent();
    return super.build();
  }

  protected override fetchPage(cursor: Cursor | undefined): Promise<ApiResult<CursorPage<CommentItem>>> {
    const { commentId, parentId } = container.read(commentHighlightProvider(this.#workId));
    const highlightCommentId = cursor === undefined ? parentId || commentId : undefined;
    return CommentRepository.fetchComments({
      workId: this.#workId,
      limit: commentsOnPage,
      cursor,
      highlightCommentId,
    });
  }

  protected override itemsOf(page: CursorPage<CommentItem>): readonly CommentItem[] {
    return page.items;
  }

  protected override keyOf(comment: CommentItem): number {
    return comment.id;
  }

  /** What the service doesn't list yet stays: new comments in front, new replies in their threads. */
  protected override merge(
    shown: readonly CommentItem[],
    fetched: readonly CommentItem[],
  ): readonly CommentItem[] {
    const before = new Map(this.state.items.map((comment) => [comment.id, comment]));
    const own = this.state.items.filter((comment) => comment.isOwnNew);
    const known = fetched.map((comment) => keepThread(comment, before.get(comment.id)));
    return super.merge(shown.length > 0 ? shown : own, known);
  }

  /** Shows a comment at once and sends it; answers whether the service has taken it. */
  async send(draft: CommentDraft): Promise<boolean> {
    const unsent = {
      ...draft,
      images: [...draft.images],
      replyTo: draft.replyTo ?? null,
      id: nextTemporaryId(),
      requestId: crypto.randomUUID(),
    };
    return this.#send(unsent);
  }

  /** Tries once more to send one that has failed. */
  async resend({ id }: ReplyItem): Promise<boolean> {
    const draft = this.#drafts.get(id);
    if (!draft) return false;
    this.#remove(draft.parentId, id);
    return this.#send(draft);
  }

  async #send(draft: UnsentComment): Promise<boolean> {
    const { ref } = this;
    const user = container.read(authControllerProvider).value?.user;
    if (!user) return false;
    const release = ref.hold();
    const workId = this.#workId;
    this.#drafts.set(draft.id, draft);
    this.#place(draft, 'sending');
    this.#count(1);
    try {
      // A full device can still send.
      await keepUnsent(user.id, workId, draft).catch(() => undefined);
      const images = await this.#upload(draft);
      const result = await CommentRepository.createComment({
        workId,
        content: draft.content,
        requestId: draft.requestId,
        ...(images.length > 0 && { imageUrls: images }),
        ...(draft.parentId !== 0 && { parentId: draft.parentId }),
        ...(draft.replyTo && {
          replyToUserId: draft.replyTo.userId,
          replyToCommentId: draft.replyTo.commentId,
        }),
      });
      if (!result.success) throw new Error(result.message);
      await forgetUnsent(user.id, workId, draft.id).catch(() => undefined);
      this.#drafts.delete(draft.id);
      if (this.#isListed(draft.parentId, result.data)) {
        // The service has had it all along: only its answer was lost.
        this.#remove(draft.parentId, draft.id);
        this.#count(-1);
      } else {
        this.#edit(draft.parentId, draft.id, { id: result.data, status: 'success', uploadProgress: 1 });
      }
      TrackingService.track('work_comment', {
        work_id: workId,
        comment_id: result.data,
        ...(draft.parentId !== 0 && { parent_id: draft.parentId }),
      });
      return true;
    } catch (error) {
      AppLogger.error(`[作品详情评论][CommentListController.send] 发布异常，作品ID: ${workId}`, error);
      if (!ref.isCurrent) return false;
      this.#edit(draft.parentId, draft.id, { status: 'failed' });
      this.#count(-1);
      showOverlayToast((error as Error).message || '发送失败');
      return false;
    } finally {
      release();
    }
  }

  /** Answers the addresses of the pictures. What has arrived isn't sent again with the next try. */
  async #upload(draft: UnsentComment): Promise<readonly string[]> {
    const images = [...draft.images];
    for (const [index, image] of images.entries()) {
      if (!image.startsWith('/')) continue;
      const file = await readFile(image);
      if (!file) throw new Error('图片已失效，请删除后重新选择');
      const { fileUrl } = await UploadService.uploadCommentImage(file, (fraction) =>
        this.#edit(draft.parentId, draft.id, { uploadProgress: (index + fraction) / images.length }),
      );
      images[index] = fileUrl;
      this.#drafts.set(draft.id, { ...draft, images: [...images] });
    }
    return images;
  }

  /** Answers whether the comment is gone. */
  async delete({ id, parentId, status }: ReplyItem): Promise<boolean> {
    const userId = container.read(currentUserIdProvider);
    if (status === 'failed') {
      // The service has never had it.
      this.#drafts.delete(id);
      this.#remove(parentId, id);
      if (userId) await forgetUnsent(userId, this.#workId, id);
      return true;
    }
    const result = await CommentRepository.deleteComment(id);
    if (!result.success) return false;
    this.#remove(parentId, id);
    this.#count(-1);
    return true;
  }

  /** Hides one that the person has reported. */
  hide({ id, parentId }: ReplyItem): void {
    this.#remove(parentId, id);
  }

  /** Likes a comment, or takes that back; one request at a time, and the service's word counts. */
  async toggleLike(comment: ReplyItem, isWorkAuthor: boolean): Promise<void> {
    const { id, parentId, status } = comment;
    if (status !== 'success' || comment.isDeleted || this.#liking.has(id)) return;
    const show = (liked: boolean) =>
      this.#edit(parentId, id, {
        liked,
        likeCount: Math.max(0, comment.likeCount + Number(liked) - Number(comment.liked)),
        ...(isWorkAuthor && { likedByAuthor: liked }),
      });
    const liked = !comment.liked;
    this.#liking.add(id);
    show(liked);
    const result = await turnTo(liked, () => InteractionRepository.like(id, 'comment'));
    this.#liking.delete(id);
    show(result.success ? (result.data.active ?? liked) : comment.liked);
  }

  /** Opens a thread, or its next page; for a reply that has to be there, the first one. Answers whether that has worked. */
  async loadReplies(comment: CommentItem, highlightCommentId?: number): Promise<boolean> {
    const { ref } = this;
    const current = this.state.items.find(({ id }) => id === comment.id);
    if (!current || current.isLoadingReplies) return true;
    const cursor = highlightCommentId === undefined ? current.nextReplyCursor : undefined;
    this.#editThread(comment.id, { isExpanded: true, isLoadingReplies: true });
    const result = await CommentRepository.fetchReplies({
      workId: this.#workId,
      parentId: comment.id,
      limit: repliesOnPage,
      cursor,
      highlightCommentId,
    });
    if (!ref.isCurrent) return true;
    if (!result.success) {
      AppLogger.warning(
        `[作品详情回复][CommentReplyController._load] 加载回复失败，作品ID: ${this.#workId}，父评论ID: ${comment.id}，原因: ${result.message}`,
      );
      this.#editThread(comment.id, { isLoadingReplies: false });
      return false;
    }
    const { items, nextCursor } = result.data;
    const now = this.state.items.find(({ id }) => id === comment.id);
    this.#editThread(comment.id, {
      isLoadingReplies: false,
      nextReplyCursor: nextCursor === cursor ? 0 : nextCursor,
      replies: mergeReplies(now?.replies ?? [], items),
    });
    return true;
  }

  async #restoreUnsent(): Promise<void> {
    const { ref } = this;
    const userId = container.read(currentUserIdProvider);
    if (!userId) return;
    const unsent = await readUnsent(userId, this.#workId).catch(() => []);
    if (!ref.isCurrent || unsent.length === 0) return;
    const waiting = unsent.filter(({ id }) => !this.#drafts.has(id));
    for (const draft of waiting) {
      this.#drafts.set(draft.id, draft);
      if (draft.parentId === 0) this.#place(draft, 'failed');
    }
    // Replies need the comment that they belong to.
    await this.refresh();
    if (!ref.isCurrent) return;
    for (const draft of waiting) if (draft.parentId !== 0) this.#place(draft, 'failed');
  }

  /** Shows what was written here, as the service will tell it. */
  #place(draft: UnsentComment, status: ReplyItem['status']): void {
    const user = container.read(authControllerProvider).value?.user;
    if (!user) return;
    const { id, parentId, content, images, replyTo } = draft;
    const comment: ReplyItem = {
      id,
      workId: this.#workId,
      userId: user.id,
      parentId,
      content,
      likeCount: 0,
      createdAt: new Date().toISOString(),
      replyCount: 0,
      imageUrls: images,
      isDeleted: false,
      deletedPlaceholder: '',
      liked: false,
      likedByAuthor: false,
      author: { id: user.id, nickname: user.nickname, avatar: user.avatar },
      replyToUserId: replyTo?.userId ?? null,
      replyToUserName: replyTo?.name ?? null,
      replyToCommentId: replyTo?.commentId ?? null,
      replyTo: null,
      status,
      uploadProgress: 0,
      isOwnNew: true,
    };
    if (parentId === 0) {
      const thread = { replies: [], isExpanded: false, isLoadingReplies: false };
      this.change({ items: [{ ...comment, ...thread }, ...this.state.items] });
      return;
    }
    this.#changeThread(parentId, (parent) => ({
      replies: [...parent.replies, comment],
      replyCount: parent.replyCount + 1,
    }));
  }

  #isListed(parentId: number, id: number): boolean {
    const { items } = this.state;
    const among = parentId === 0 ? items : items.find((comment) => comment.id === parentId)?.replies;
    return among?.some((comment) => comment.id === id) ?? false;
  }

  #remove(parentId: number, id: number): void {
    if (parentId === 0) {
      this.change({ items: this.state.items.filter((comment) => comment.id !== id) });
      return;
    }
    this.#changeThread(parentId, ({ replies, replyCount }) => ({
      replies: replies.filter((reply) => reply.id !== id),
      replyCount: Math.max(0, replyCount - 1),
    }));
  }

  #edit(parentId: number, id: number, changes: Partial<ReplyItem>): void {
    if (parentId === 0) {
      this.#editThread(id, changes);
      return;
    }
    this.#changeThread(parentId, ({ replies }) => ({
      replies: replies.map((reply) => (reply.id === id ? { ...reply, ...changes } : reply)),
    }));
  }

  #editThread(id: number, changes: Partial<CommentItem>): void {
    this.#changeThread(id, () => changes);
  }

  #changeThread(id: number, next: (comment: CommentItem) => Partial<CommentItem>): void {
    if (!this.ref.isCurrent) return;
    const items = this.state.items.map((comment) =>
      comment.id === id ? { ...comment, ...next(comment) } : comment,
    );
    this.change({ items });
  }

  #count(change: number): void {
    container.controller(interactionControllerProvider).adjustWorkCount(this.#workId, change);
  }
}

/** A comment that is loaded anew keeps the thread that was opened, and what was written in it here. */
function keepThread(comment: CommentItem, before: CommentItem | undefined): CommentItem {
  if (!before) return comment;
  const { isExpanded, isLoadingReplies, nextReplyCursor } = before;
  const unconfirmed = before.replies.filter((reply) => reply.status !== 'success').length;
  return {
    ...comment,
    isExpanded,
    isLoadingReplies,
    nextReplyCursor,
    replyCount: comment.replyCount + unconfirmed,
    replies: mergeReplies(before.replies, comment.replies),
  };
}

/** Replies stay in their order, new ones follow, and those that were written here come last. */
function mergeReplies(shown: readonly ReplyItem[], fetched: readonly ReplyItem[]): readonly ReplyItem[] {
  const listed = new Set(fetched.map(({ id }) => id));
  const own = shown.filter((reply) => reply.isOwnNew && !listed.has(reply.id));
  const byId = new Map(
    [...shown.filter((reply) => !own.includes(reply)), ...fetched, ...own].map((reply) => [reply.id, reply]),
  );
  return [...byId.values()];
}

export const commentListControllerProvider = family((workId: number) =>
  controllerProvider(`commentListControllerProvider(${workId})`, () => new CommentListController(workId)),
);
