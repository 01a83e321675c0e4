import * as v from 'valibot';
import { readIds } from '../paging.ts';
import { bodyOf, idOf, ok, queryOf, Refusal } from '../reply.ts';
import type { Family } from '../service.ts';
import { visibleComment } from './commentRecords.ts';
import { collects, commentLikes, reactionTable, turnRound, workLikes } from './reactionTables.ts';
import { keptRoles } from './roleLists.ts';
import { checkWorkVisible, visibleWorks, worksOf } from './workRecords.ts';

const targetId = v.pipe(v.number(), v.safeInteger());
/** 1 is a work, 2 a comment. */
const likeBody = v.object({ targetId, targetType: v.picklist([1, 2]) });

/** Likes and collections. Requests carry no wanted state: each turns it round and is told what holds now. */
export const reactions: Family = (service, { members }) => {
  const { store, users } = service;
  store.migrate('reactions', [reactionTable(workLikes) + reactionTable(collects)]);
  for (const { table } of [workLikes, collects, commentLikes]) {
    users.onEnd((userId) => store.deleteSome(table, 'user_id = ?', userId));
  }

  members
    .post('/community/interactions/like', async (context) => {
      const { userId } = context.var;
      users.checkMayAct(userId);
      const { targetId: id, targetType } = await bodyOf(context, likeBody);
      if (targetType === 1) checkWorkVisible(service, userId, id);
      else visibleComment(service, userId, id);
      return ok(context, turnRound(store, targetType === 1 ? workLikes : commentLikes, id, userId));
    })
    .post('/community/interactions/collect', async (context) => {
      const { userId } = context.var;
      users.checkMayAct(userId);
      const { targetId: workId } = await bodyOf(context, v.object({ targetId }));
      checkWorkVisible(service, userId, workId);
      return ok(context, turnRound(store, collects, workId, userId));
    });

  for (const [path, { table }] of [
    ['likes', workLikes],
    ['collects', collects],
  ] as const) {
    members.get(`/community/users/:id{\\d+}/${path}`, (context) => {
      const { userId } = context.var;
      if (idOf(context) !== userId) throw new Refusal(403, '只能查看自己的列表');
      const { type } = queryOf(context, v.object({ type: v.optional(v.picklist(['1', '5'])) }));
      if (type === '5') {
        const { items: roles, ...page } = keptRoles(service, context, userId, 'role_likes');
        return ok(context, { ...page, roles });
      }
      const page = readIds(
        store,
        context,
        userId,
        `select work_id as id, reaction.id as place from ${table} reaction join works on works.id = work_id
         where reaction.user_id = ?1 and reaction.id < ?2 and ${visibleWorks} order by place desc limit ?3`,
      );
      return ok(context, { ...page, items: worksOf(service, context, userId, page.items) });
    });
  }
};
