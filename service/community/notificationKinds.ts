/*
 * The numbers by which notifications are stored and sent. Triggers insert the rows, and delete them when the like,
 * follow or comment is undone: see `schema.sql`.
 */

/** Values of `notifications.type`. */
export const kind = { like: 1, collect: 2, comment: 3, reply: 4, follow: 5, official: 6 } as const;

export type Kind = (typeof kind)[keyof typeof kind];

/** The unread count that includes each kind. */
export const counters = {
  [kind.like]: 'likeUnreadCount',
  [kind.collect]: 'collectUnreadCount',
  [kind.comment]: 'commentUnreadCount',
  [kind.reply]: 'commentUnreadCount',
  [kind.follow]: 'followUnreadCount',
  [kind.official]: 'officialUnreadCount',
} as const satisfies Readonly<Record<Kind, string>>;

/** How banners in the app name what has happened. */
export type BannerType = 'like' | 'collect' | 'comment' | 'reply' | 'follow' | 'system';

/** Values of `notifications.target_type`. */
export const target = { work: 1, comment: 2, user: 3, role: 5 } as const;
