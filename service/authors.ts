import type { Context } from 'hono';
import type { Service } from './service.ts';

/** A person as shown beside their works and comments. */
export interface Author {
  readonly id: number;
  readonly nickname: string;
  readonly avatar: string;
  readonly bio: string;
  readonly zenvaId: string;
  /** Whether the viewer follows this person. */
  readonly followState: 'none' | 'followed' | 'mutual';
}

interface Row {
  readonly id: number;
  readonly nickname: string;
  readonly avatar: string;
  readonly bio: string;
  readonly zenva_id: string;
  readonly is_followed: 0 | 1;
  readonly follows_back: 0 | 1;
}

/** Loads the people of a whole page in one query. */
export function authorsOf(
  { store, uploads }: Service,
  context: Context,
  userIds: readonly number[],
  viewerId: number | undefined,
): ReadonlyMap<number, Author> {
  const rows = store.all<Row>(
    `select id, nickname, avatar, bio, zenva_id,
       exists (select 1 from follows where follower_id = ?1 and followed_id = users.id) as is_followed,
       exists (select 1 from follows where follower_id = users.id and followed_id = ?1) as follows_back
     from users where id in (select value from json_each(?2))`,
    viewerId ?? null,
    JSON.stringify(userIds),
  );
  return new Map(
    rows.map(({ id, nickname, avatar, bio, zenva_id: zenvaId, ...follows }) => [
      id,
      {
        id,
        nickname,
        avatar: avatar && uploads.urlOf(context, avatar),
        bio,
        zenvaId,
        followState: !follows.is_followed ? 'none' : follows.follows_back ? 'mutual' : 'followed',
      },
    ]),
  );
}
