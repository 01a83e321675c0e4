import * as v from 'valibot';
import { BaseRepository, parseDone, parseMap, type Cursor, type Paging } from '../../../data/repository.ts';
import { flag, integer, listOf, optionalText, requiredInteger, text } from '../../../data/schema.ts';
import { displayAuthorName } from '../../../data/user.ts';

const authorSchema = v.object({
  id: requiredInteger,
  nickname: v.string(),
  avatar: v.string(),
});

const replyToSchema = v.object({ userId: integer, author: authorSchema });

const fields = {
  id: requiredInteger,
  workId: requiredInteger,
  userId: requiredInteger,
  /** 0 for a comment; a reply names the comment that its thread began with. */
  parentId: integer,
  content: v.string(),
  likeCount: integer,
  createdAt: v.string(),
  replyCount: integer,
  imageUrls: listOf(v.string()),
  isDeleted: flag,
  deletedPlaceholder: text,
  liked: flag,
  /** The author of the work likes it. */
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

/** A comment or a reply as the app keeps it: one that was written here may still be on its way. */
export interface ReplyItem extends ReplyRecord {
  readonly status: 'sending' | 'success' | 'failed';
  /** Of its pictures, from 0 to 1. */
  readonly uploadProgress: number;
  /** Was written here, and may not stand in the service's pages yet. */
  readonly isOwnNew: boolean;
}

/** A comment with the replies that are known: the first one, those written here, and the pages that were opened. */
export interface CommentItem extends ReplyItem {
  readonly replies: readonly ReplyItem[];
  readonly isExpanded: boolean;
  readonly isLoadingReplies: boolean;
  /** Where the replies go on: nothing before the first page, 0 after the last. */
  readonly nextReplyCursor?: Cursor | undefined;
}

const asSaid = { status: 'success', uploadProgress: 1, isOwnNew: false } as const;

const parseReply = (data: unknown): ReplyItem => ({ ...v.parse(replySchema, data), ...asSaid });

function parseComment(data: unknown): CommentItem {
  const { replies, ...comment } = v.parse(commentSchema, data);
  return {
    ...comment,
    ...asSaid,
    replies: replies.map((reply) => ({ ...reply, ...asSaid })),
    isExpanded: false,
    isLoadingReplies: false,
  };
}

/** Whom a reply answers, or nobody. */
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
  /** The same with each try, so that a comment whose answer was lost isn't there twice. */
  readonly requestId: string;
}

interface CommentPaging extends Paging {
  readonly workId: number;
  /** One that has to be on the first page. */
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

  /** Answers the id of the new comment. */
  createComment(comment: NewComment) {
    return this.post(path, (data) => v.parse(requiredInteger, parseMap(data).id), comment);
  }

  deleteComment(id: number) {
    return this.post(`${path}/${id}/delete`, parseDone);
  }
}

export const CommentRepository = new CommentCalls();

/** The work under which people talk. */
export interface CommentedWork {
  readonly id: number;
  readonly authorId: number;
  /** For pictures that are saved. */
  readonly authorPublicId: string | null;
  readonly addWatermark: boolean;
}
