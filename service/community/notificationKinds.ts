/*
 * The numbers by which notifications are stored and sent. Triggers write the rows (`schema.sql`), so a notification can't
 * be forgotten, and goes when what it tells of is undone.
 */

/** What has happened: `notifications.type`. */
export const kind = { like: 1, collect: 2, comment: 3, reply: 4, follow: 5, official: 6 } as const;

export type Kind = (typeof kind)[keyof typeof kind];

/** What it happened to: `notifications.target_type`. */
export const target = { work: 1, comment: 2, user: 3, role: 5 } as const;
