import * as v from 'valibot';
import {
  BaseRepository,
  parseDone,
  parseMap,
  type ApiResult,
  type Cursor,
  type Paging,
} from '../../../data/repository.ts';
import { flag, integer, listOf, optionalText, requiredInteger, text } from '../../../data/schema.ts';
import { displayAuthorName } from '../../../data/user.ts';

const authorSchema = v.object({
  id: requiredInteger,
  nickname: v.string(),
  avatar: v.string(),
  zenvaId: optionalText,
});

const replyToSchema = v.object({ userId: integer, author: authorSchema });

const fields = {
  id: requiredInteger,
  workId: requiredInteger,
  userId: requiredInteger,
  /** 0 for a comment; for a reply, the first comment of its thread. */
  parentId: integer,
  content: v.string(),
  likeCount: integer,
  createdAt: v.string(),
  replyCount: integer,
  imageUrls: listOf(v.string()),
  isDeleted: flag,
  deletedPlaceholder: text,
  liked: flag,
  /** Whether the work's author likes it. */
  likedByAuthor: flag,
  author: authorSchema,
  replyToUserId: v.nullish(requiredInteger, null),
  replyToUserName: optionalText,
  replyToCommentId: v.nullish(requiredInteger, null),
  replyTo: v.nullish(replyToSchema, null),
};

const replySchema = v.object(fields);
const commentSchema = v.object({ ...fields, replies: listOf(replySchema) });

type ReplyRecord = Readonly<v.InferOutput<typeof replySchema>>;

/** A comment or reply in the app's state; it may still be on its way to the service. */
export interface ReplyItem extends ReplyRecord {
  readonly status: 'sending' | 'waiting' | 'success' | 'failed';
  /** The upload progress of its pictures, 0 to 1. */
  readonly uploadProgress: number;
  /** Written here, and possibly not in the service's list yet. */
  readonly isOwnNew: boolean;
}

/** A comment with the replies loaded so far. */
export interface CommentItem extends ReplyItem {
  readonly replies: readonly ReplyItem[];
  readonly isExpanded: boolean;
  readonly isLoadingReplies: boolean;
  /** The cursor of the next replies: undefined before the first page, 0 after the last. */
  readonly nextReplyCursor?: Cursor | undefined;
}

const fromService = { status: 'success', uploadProgress: 1, isOwnNew: false } as const;

const parseReply = (data: unknown): ReplyItem => ({ ...v.parse(replySchema, data), ...fromService });

function parseComment(data: unknown): CommentItem {
  const { replies, ...comment } = v.parse(commentSchema, data);
  return {
    ...comment,
    ...fromService,
    replies: replies.map((reply) => ({ ...reply, ...fromService })),
    isExpanded: false,
    isLoadingReplies: false,
  };
}

/** The user a reply answers, if any. */
export function answeredBy(
  comment: ReplyItem,
): { readonly id: number | null; readonly name: string } | undefined {
  const { replyTo, replyToUserId, replyToUserName } = comment;
  if (replyTo && replyTo.author.id !== 0) {
    return { id: replyTo.author.id, name: displayAuthorName(replyTo.author) };
  }
  if (replyToUserName === null) return undefined;
  return { id: replyToUserId, name: displayAuthorName({ nickname: replyToUserName }) };
}

interface NewComment {
  readonly workId: number;
  readonly content: string;
  readonly imageUrls?: readonly string[];
  readonly parentId?: number;
  readonly replyToUserId?: number;
  readonly replyToCommentId?: number;
  /** Stays the same on every retry, so that a lost answer causes no duplicate. */
  readonly requestId: string;
}

interface CommentPaging extends Paging {
  readonly workId: number;
  /** A comment that must be on the first page. */
  readonly highlightCommentId: number | undefined;
}

const path = '/api/v1/community/comments';

class CommentCalls extends BaseRepository {
  fetchComments({ cursor, limit, ...query }: CommentPaging) {
    return this.getPage(path, parseComment, { cursor, limit }, query);
  }

  fetchReplies({ cursor, limit, ...query }: CommentPaging & { readonly parentId: number }) {
    return this.getPage(path, parseReply, { cursor, limit }, query);
  }

  /** Resolves to undefined if it is gone. */
  async fetchComment({
    id,
    workId,
    parentId,
  }: Pick<ReplyItem, 'id' | 'workId' | 'parentId'>): Promise<ApiResult<ReplyItem | undefined>> {
    const query = { workId, limit: 1, highlightCommentId: id };
    const page = await (parentId === 0
      ? this.fetchComments(query)
      : this.fetchReplies({ ...query, parentId }));
    return page.success
      ? { success: true, data: page.data.items.find((comment) => comment.id === id) }
      : page;
  }

  /** Resolves to the new comment's id. */
  createComment(comment: NewComment) {
    return this.post(path, (data) => v.parse(requiredInteger, parseMap(data).id), comment);
  }

  deleteComment(id: number) {
    return this.post(`${path}/${id}/delete`, parseDone, undefined, { changes: `comment ${id}` });
  }

  /** Deletes what `createComment` has created, or would still create. */
  withdrawComment(requestId: string) {
    return this.post(`${path}/withdraw`, parseDone, { requestId });
  }
}

export const CommentRepository = new CommentCalls();

export interface CommentedWork {
  readonly id: number;
  readonly authorId: number;
  /** On saved pictures. */
  readonly addWatermark: boolean;
}
