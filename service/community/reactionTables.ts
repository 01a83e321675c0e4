import { countRows, type Store } from '../store.ts';

/** A way in which people react to works or comments: its table, and the column that counts it there. */
export interface Reaction {
  readonly table: string;
  readonly target: 'work' | 'comment';
  readonly counter: string;
}

export const workLikes: Reaction = { table: 'work_likes', target: 'work', counter: 'like_count' };
export const collects: Reaction = { table: 'collects', target: 'work', counter: 'collect_count' };
export const commentLikes: Reaction = { table: 'comment_likes', target: 'comment', counter: 'like_count' };

/** For a migration: who has reacted to what, each once. */
export const reactionTable = ({ table, target, counter }: Reaction) => `
  create table ${table} (
    id integer primary key autoincrement,
    user_id integer not null,
    ${target}_id integer not null,
    unique (${target}_id, user_id)
  );
  create index ${table}_of_user on ${table} (user_id, id);
  ${countRows(table, `${target}_id`, `${target}s.${counter}`)}
  create trigger ${table}_end_with_${target}s after delete on ${target}s begin
    delete from ${table} where ${target}_id = old.id;
  end;`;

/** Adds a reaction that isn't there or takes back one that is; tells whether it is there now, and how many are. */
export function turnRound(
  store: Store,
  { table, target, counter }: Reaction,
  targetId: number,
  userId: number,
): { readonly active: boolean; readonly count: number } {
  return store.transaction(() => {
    const row = [targetId, userId] as const;
    const { changes } = store.run(`delete from ${table} where ${target}_id = ? and user_id = ?`, ...row);
    if (changes === 0) store.run(`insert into ${table} (${target}_id, user_id) values (?, ?)`, ...row);
    const { count } = store.get<{ readonly count: number }>(
      `select ${counter} as count from ${target}s where id = ?`,
      targetId,
    )!;
    return { active: changes === 0, count };
  });
}
