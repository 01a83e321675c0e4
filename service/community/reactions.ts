import * as v from 'valibot';
import type { Family } from '../api.ts';
import { readPage } from '../paging.ts';
import { bodyOf, idOf, ok, queryOf, Refusal } from '../reply.ts';
import { countRows, type Store } from '../store.ts';
import { worksOf } from './workRecords.ts';
import { checkWorkVisible, visibleWorks } from './works.ts';

const targetId = v.pipe(v.number(), v.safeInteger());

/** Likes and collections. Requests carry no wanted state: each turns it round and is told what holds now. */
export const reactions: Family = (service, { members }) => {
  const { store, users } = service;
  store.migrate('reactions', [
    reactionTable('work_likes', 'like_count') + reactionTable('collects', 'collect_count'),
  ]);
  for (const table of ['work_likes', 'collects']) {
    users.onEnd((userId) => store.run(`delete from ${table} where user_id = ?`, userId));
  }

  const countOf = (workId: number, column: string) =>
    store.get<{ readonly count: number }>(`select ${column} as count from works where id = ?`, workId)!.count;

  members
    .post('/community/interactions/like', async (context) => {
      const { userId } = context.var;
      users.checkMayAct(userId);
      const { targetId: workId } = await bodyOf(context, v.object({ targetId, targetType: v.literal(1) }));
      checkWorkVisible(service, userId, workId);
      const active = turnRound(store, 'work_likes', 'work_id', workId, userId);
      return ok(context, { active, likeCount: countOf(workId, 'like_count') });
    })
    .post('/community/interactions/collect', async (context) => {
      const { userId } = context.var;
      users.checkMayAct(userId);
      const { targetId: workId } = await bodyOf(context, v.object({ targetId }));
      checkWorkVisible(service, userId, workId);
      const active = turnRound(store, 'collects', 'work_id', workId, userId);
      return ok(context, { active, collectCount: countOf(workId, 'collect_count') });
    });

  for (const [path, table] of [
    ['likes', 'work_likes'],
    ['collects', 'collects'],
  ] as const) {
    members.get(`/community/users/:id{\\d+}/${path}`, (context) => {
      const { userId } = context.var;
      if (idOf(context) !== userId) throw new Refusal(403, '只能查看自己的列表');
      queryOf(context, v.object({ type: v.optional(v.literal('1')) }));
      const page = readPage(context, { id: Infinity }, ({ id }, limit) =>
        store.all<{ readonly id: number; readonly work_id: number }>(
          `select reaction.id, work_id from ${table} reaction join works on works.id = work_id
           where reaction.user_id = ?1 and reaction.id < ?2 and ${visibleWorks}
           order by reaction.id desc limit ?3`,
          userId,
          id,
          limit,
        ),
      );
      const ids = page.items.map((row) => row.work_id);
      return ok(context, { ...page, items: worksOf(service, context, userId, ids) });
    });
  }
};

/** Who has liked or collected which works, each once, and the column of the works that counts it. */
const reactionTable = (table: string, counter: string) => `
  create table ${table} (
    id integer primary key autoincrement,
    user_id integer not null,
    work_id integer not null,
    unique (work_id, user_id)
  );
  create index ${table}_of_user on ${table} (user_id, id);
  ${countRows(table, 'work_id', `works.${counter}`)}
  create trigger ${table}_end_with_works after delete on works begin
    delete from ${table} where work_id = old.id;
  end;`;

/** Adds what isn't there, takes away what is, and tells whether it is there now. */
export function turnRound(
  store: Store,
  table: string,
  column: string,
  target: number,
  userId: number,
): boolean {
  return store.transaction(() => {
    const { changes } = store.run(`delete from ${table} where ${column} = ? and user_id = ?`, target, userId);
    if (changes === 0) store.run(`insert into ${table} (${column}, user_id) values (?, ?)`, target, userId);
    return changes === 0;
  });
}
