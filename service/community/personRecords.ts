import type { Context } from 'hono';
import { authorsOf } from '../authors.ts';
import type { Service } from '../service.ts';

/**
 * For the SQL of whatever people see of each other: those between whom and the viewer, ?1, one has blocked the other.
 * A guest, null, has nobody.
 */
export const hiddenPeople = `(
  select blocked_id from blocks where blocker_id = ?1 union all
  select blocker_id from blocks where blocked_id = ?1)`;

/** People as the lists of follows show them, in the order of their ids. */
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
