import * as v from 'valibot';
import { authorsOf } from '../authors.ts';
import { readIds } from '../paging.ts';
import { badRequest, bodyOf, integer, ok, queryOf } from '../reply.ts';
import type { Family } from '../service.ts';

export const targetUser = v.object({ targetUserId: integer });

/** Blocking works in both directions: neither person sees anything of the other. */
export const blacklist: Family = (service, { members }) => {
  const { store, users } = service;
  store.migrate('blacklist');
  users.onEnd((userId) => store.run('delete from blocks where blocker_id = ?1 or blocked_id = ?1', userId));

  members
    .post('/community/blacklist/add', async (context) => {
      const { userId } = context.var;
      const { targetUserId } = await bodyOf(context, targetUser);
      if (targetUserId === userId) throw badRequest('不能拉黑自己');
      users.findExisting(targetUserId);
      store.transaction(() => {
        store.run(
          'insert or ignore into blocks (blocker_id, blocked_id) values (?, ?)',
          userId,
          targetUserId,
        );
        store.run(
          `delete from follows where follower_id = ?1 and followed_id = ?2 or follower_id = ?2 and followed_id = ?1`,
          userId,
          targetUserId,
        );
      });
      return ok(context, { success: true });
    })
    .post('/community/blacklist/remove', async (context) => {
      const { targetUserId } = await bodyOf(context, targetUser);
      store.run(
        'delete from blocks where blocker_id = ? and blocked_id = ?',
        context.var.userId,
        targetUserId,
      );
      return ok(context, { success: true });
    })
    .get('/community/blacklist/relation', (context) => {
      const { targetUserId } = queryOf(context, v.object({ targetUserId: v.pipe(v.string(), v.toNumber()) }));
      const relation = store.get<{ readonly own: 0 | 1; readonly theirs: 0 | 1 }>(
        `select exists (select 1 from blocks where blocker_id = ?1 and blocked_id = ?2) as own,
          exists (select 1 from blocks where blocker_id = ?2 and blocked_id = ?1) as theirs`,
        context.var.userId,
        targetUserId,
      )!;
      return ok(context, { iBlockedHim: relation.own === 1, heBlockedMe: relation.theirs === 1 });
    })
    .get('/community/blacklist/list', (context) => {
      const { userId } = context.var;
      const { items: ids, nextCursor } = readIds(
        store,
        context,
        userId,
        `select blocked_id as id, blocks.id as place from blocks
         where blocker_id = ?1 and blocks.id < ?2 order by place desc limit ?3`,
      );
      const people = authorsOf(service, context, ids, userId);
      return ok(context, { list: ids.map((id) => people.get(id)), nextCursor });
    });
};
