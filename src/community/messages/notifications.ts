import * as v from 'valibot';
import { asJsonMap } from '../../core/json.ts';
import { BaseRepository, parseDone, type ApiResult, type Paging } from '../../data/repository.ts';
import { flag, integer, listOf, optionalText, requiredInteger, text } from '../../data/schema.ts';

export const NotificationType = {
  like: 1,
  collect: 2,
  comment: 3,
  reply: 4,
  follow: 5,
  official: 6,
} as const;

/** The targets that rows show differently. */
export const notificationTargets = { comment: 2, role: 5 } as const;

const targetSchema = v.object({
  title: text,
  content: text,
  coverUrl: text,
  deleted: flag,
  roleId: optionalText,
});

const commentSchema = v.object({
  id: requiredInteger,
  content: text,
  imageUrls: listOf(v.string()),
  parentId: integer,
  nickname: text,
});

const notificationSchema = v.object({
  id: requiredInteger,
  actorId: requiredInteger,
  type: requiredInteger,
  title: v.string(),
  content: v.string(),
  targetType: requiredInteger,
  relatedWorkId: requiredInteger,
  relatedCommentId: requiredInteger,
  isRead: v.boolean(),
  createdAt: v.string(),
  actor: v.object({ id: requiredInteger, nickname: v.string(), avatar: v.string() }),
  target: v.nullish(targetSchema, null),
  comment: v.nullish(commentSchema, null),
  /** The comment that `comment` replies to. */
  repliedComment: v.nullish(commentSchema, null),
  /** Whether the receiver follows the actor. */
  followState: v.nullish(v.fallback(v.picklist(['none', 'followed', 'mutual']), 'none'), null),
  /** Replaces the default text of the row. */
  actionText: optionalText,
  /* Official messages only. */
  category: optionalText,
  channel: optionalText,
  template: optionalText,
  senderName: optionalText,
  senderAvatarUrl: optionalText,
  noticeCoverUrl: optionalText,
  jumpType: optionalText,
  jumpTargetId: v.nullish(requiredInteger, null),
  jumpUrl: optionalText,
});

export type NotificationItem = Readonly<v.InferOutput<typeof notificationSchema>>;

const parseNotification = (data: unknown): NotificationItem => v.parse(notificationSchema, data);

const countsSchema = v.object({
  likeUnreadCount: integer,
  collectUnreadCount: integer,
  commentUnreadCount: integer,
  followUnreadCount: integer,
  officialUnreadCount: integer,
});

export type UnreadCount = Readonly<v.InferOutput<typeof countsSchema>>;

/** The unread count that includes each type. Each count has its own list. */
export const unreadCounters = {
  [NotificationType.like]: 'likeUnreadCount',
  [NotificationType.collect]: 'collectUnreadCount',
  [NotificationType.comment]: 'commentUnreadCount',
  [NotificationType.reply]: 'commentUnreadCount',
  [NotificationType.follow]: 'followUnreadCount',
  [NotificationType.official]: 'officialUnreadCount',
} as const satisfies Readonly<
  Record<(typeof NotificationType)[keyof typeof NotificationType], keyof UnreadCount>
>;

export function parseUnreadCount(data: unknown): UnreadCount {
  const counts = asJsonMap(data);
  const official = counts?.officialUnreadCount ?? counts?.systemUnreadCount ?? counts?.system_unread_count;
  return v.parse(countsSchema, counts && { ...counts, officialUnreadCount: official });
}

export const nothingUnread = parseUnreadCount({});

export function unreadTotal(counts: UnreadCount): number {
  return Object.values(counts).reduce((sum, count) => sum + Math.max(0, count), 0);
}

const community = '/api/v1/community';

class NotificationCalls extends BaseRepository {
  getNotifications(type: number, page: Paging) {
    return this.getPage(`${community}/notifications`, parseNotification, page, { type });
  }

  getUnreadCount() {
    return this.get(`${community}/notifications/unread`, parseUnreadCount);
  }

  /** Marks all notifications of some types, or those with the given ids. */
  markNotificationsRead(which: { readonly types: readonly number[] } | { readonly ids: readonly number[] }) {
    const body = 'ids' in which ? { ids: which.ids, readAll: false } : { ids: [], readAll: true, ...which };
    return this.post(`${community}/notifications/read`, parseDone, body);
  }

  /** Official messages are marked one by one. */
  markNoticesRead(ids: readonly number[]): Promise<ApiResult<boolean>> {
    return this.post(`${community}/notices/read`, parseDone, { ids });
  }
}

export const NotificationRepository = new NotificationCalls();
