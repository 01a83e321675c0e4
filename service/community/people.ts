import { readIds } from '../paging.ts';
import { badRequest, bodyOf, idOf, ok } from '../reply.ts';
import type { Family } from '../service.ts';
import { isRestricted, noUser } from '../users.ts';
import { targetUser } from './blacklist.ts';
import { hiddenPeople, peopleOf } from './personRecords.ts';
import { workTotals } from './workRecords.ts';

/** Profiles and follows. */
export const people: Family = (service, { guests, members }) => {
  const { store, users, sessions, uploads } = service;

  guests.get('/community/users/:id{\\d+}/profile', (context) => {
    const viewerId = sessions.viewerId(context);
    const userId = idOf(context);
    const user = users.find(userId);
    const blocks = store.all<{ readonly blocker_id: number }>(
      'select blocker_id from blocks where blocker_id = ?1 and blocked_id = ?2 or blocker_id = ?2 and blocked_id = ?1',
      viewerId ?? null,
      userId,
    );
    const isBlockedBy = (id: number | undefined) => blocks.some((block) => block.blocker_id === id);
    if (!user || user.status === 'DELETED' || isBlockedBy(userId)) throw noUser();
    const [person] = peopleOf(service, context, viewerId, [userId]);
    const isBlocked = isBlockedBy(viewerId);
    return ok(context, {
      ...person,
      ...(isBlocked ? { workCount: 0, likeReceivedCount: 0 } : workTotals(service, userId)),
      gender: user.gender,
      createdAt: user.created_at,
      isZenvaIdModified: user.has_chosen_zenva_id === 1,
      blacklistRelation: isBlocked,
      status: isRestricted(user) ? 'BANNED' : 'active',
      statusDetail: isRestricted(user) ? 'BANNED' : 'NORMAL',
      profileBackground: user.background && uploads.urlOf(context, user.background),
    });
  });

  members.post('/community/users/follow', async (context) => {
    const { userId } = context.var;
    users.checkMayAct(userId);
    const { targetUserId } = await bodyOf(context, targetUser);
    if (targetUserId === userId) throw badRequest('不能关注自己');
    const following = store.transaction(() => {
      const isThere = store.get(
        `select 1 from users where id = ?2 and status <> 'DELETED' and id not in ${hiddenPeople}`,
        userId,
        targetUserId,
      );
      if (!isThere) throw noUser();
      const { changes } = store.run(
        'delete from follows where follower_id = ? and followed_id = ?',
        userId,
        targetUserId,
      );
      if (changes > 0) return false;
      store.run(
        'insert into follows (follower_id, followed_id, created_at) values (?, ?, ?)',
        userId,
        targetUserId,
        new Date().toISOString(),
      );
      return true;
    });
    return ok(context, { following });
  });

  /** Adds a list of people. The SQL follows the rules of `readIds`; ?4 is the person whose list it is. */
  const list = (path: string, sql: string) =>
    members.get(`/community/users/:id{\\d+}/${path}`, (context) => {
      const { userId } = context.var;
      const page = readIds(store, context, userId, sql, idOf(context));
      return ok(context, { ...page, items: peopleOf(service, context, userId, page.items) });
    });

  list(
    'following',
    `select followed_id as id, follows.id as place from follows
     where follower_id = ?4 and place < ?2 and followed_id not in ${hiddenPeople} and ?4 not in ${hiddenPeople}
     order by place desc limit ?3`,
  );
  list(
    'followers',
    `select follower_id as id, follows.id as place from follows
     where followed_id = ?4 and place < ?2 and follower_id not in ${hiddenPeople} and ?4 not in ${hiddenPeople}
     order by place desc limit ?3`,
  );
  // People without works come last: their `place` is a row id, which is smaller than any time.
  list(
    'following/updated',
    `select id, place from (
       select followed_id as id, coalesce(
         (select max(fresh) from works where is_open = 1 and user_id = followed_id), follows.id) as place
       from follows where follower_id = ?4
     ) where place < ?2 and id not in ${hiddenPeople} and ?4 not in ${hiddenPeople}
     order by place desc limit ?3`,
  );
};
