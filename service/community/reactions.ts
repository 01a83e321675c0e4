import * as v from 'valibot';
import { readIds } from '../paging.ts';
import { bodyOf, idOf, integer, ok, queryOf, Refusal } from '../reply.ts';
import type { Family } from '../service.ts';
import { visibleComment } from './commentRecords.ts';
import { keptRoles } from './roleLists.ts';
import { checkWorkVisible, visibleWorks, workBytes, worksOf } from './workRecords.ts';

/** 1 is a work, 2 a comment. */
const likeBody = v.object({ targetId: integer, targetType: v.picklist([1, 2]) });

interface Reaction {
  readonly table: string;
  readonly target: 'work' | 'comment';
  /** The target's column that triggers keep up to date. */
  readonly counter: string;
}

const workLikes: Reaction = { table: 'work_likes', target: 'work', counter: 'like_count' };
const collects: Reaction = { table: 'collects', target: 'work', counter: 'collect_count' };
const commentLikes: Reaction = { table: 'comment_likes', target: 'comment', counter: 'like_count' };

/** Likes and collections. Requests toggle the state, and the answer has the new one. */
export const reactions: Family = (service, { members }) => {
  const { store, users } = service;
  store.migrate('reactions');
  for (const { table } of [workLikes, collects, commentLikes]) {
    users.onEnd((userId) => store.deleteSome(table, 'user_id = ?', userId));
  }

  const toggle = ({ table, target, counter }: Reaction, id: number, userId: number) =>
    store.transaction(() => {
      const { changes } = store.run(
        `delete from ${table} where ${target}_id = ? and user_id = ?`,
        id,
        userId,
      );
      if (changes === 0) store.run(`insert into ${table} (${target}_id, user_id) values (?, ?)`, id, userId);
      const { count } = store.get<{ readonly count: number }>(
        `select ${counter} as count from ${target}s where id = ?`,
        id,
      )!;
      return { active: changes === 0, count };
    });

  members
    .post('/community/interactions/like', async (context) => {
      const { userId } = context.var;
      users.checkMayAct(userId);
      const { targetId: id, targetType } = await bodyOf(context, likeBody);
      if (targetType === 1) checkWorkVisible(service, userId, id);
      else visibleComment(service, userId, id);
      return ok(context, toggle(targetType === 1 ? workLikes : commentLikes, id, userId));
    })
    .post('/community/interactions/collect', async (context) => {
      const { userId } = context.var;
      users.checkMayAct(userId);
      const { targetId: workId } = await bodyOf(context, v.object({ targetId: integer }));
      checkWorkVisible(service, userId, workId);
      return ok(context, toggle(collects, workId, userId));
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
        `select work_id as id, reaction.id as place, ${workBytes} from ${table} reaction join works on works.id = work_id
         where reaction.user_id = ?1 and reaction.id < ?2 and ${visibleWorks} order by place desc limit ?3`,
      );
      return ok(context, { ...page, items: worksOf(service, context, userId, page.items) });
    });
  }
};
