import type { Context } from 'hono';
import { authorsOf } from '../authors.ts';
import type { Service } from '../service.ts';

/** SQL subquery: everybody who has blocked the viewer, ?1, or was blocked by them. Empty for guests (null). */
export const hiddenPeople = `(
  select blocked_id from blocks where blocker_id = ?1 union all
  select blocker_id from blocks where blocked_id = ?1)`;

/** Loads people for lists, in the order of the ids. */
export function peopleOf(
  service: Service,
  context: Context,
  viewerId: number | undefined,
  userIds: readonly number[],
) {
  const authors = authorsOf(service, context, userIds, viewerId);
  const counts = service.store.all<{
    readonly id: number;
    readonly following_count: number;
    readonly follower_count: number;
  }>(
    `select users.id, following_count, follower_count
     from json_each(?) page join users on users.id = page.value order by page.key`,
    JSON.stringify(userIds),
  );
  return counts.map(({ id, following_count: followingCount, follower_count: followerCount }) => {
    const author = authors.get(id)!;
    const following = author.followState !== 'none';
    return { ...author, followingCount, followerCount, following, isSelf: id === viewerId };
  });
}
