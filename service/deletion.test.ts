import { expect, test } from 'vitest';
import { testCommunity, type Member } from '../scripts/testCommunity.ts';

const { join, service } = testCommunity();

interface Column {
  readonly name: string;
  readonly type: string;
  readonly notnull: 0 | 1;
  readonly dflt_value: string | null;
}

const deleteAccount = ({ id }: Member) => service().users.end(id);
const deleteWork = (author: Member, id: number) => author.post(`/works/${id}/delete-own`);

// Deletions stay on record. The other exceptions are cleared regularly anyway.
test.each([
  ['an account', 'user_id', ['deletions', 'recounts'], deleteAccount],
  ['a work', 'work_id', ['seen_works'], deleteWork],
] as const)('deleting %s empties every table with a %s', async (_, key, kept: readonly string[], end) => {
  const [person] = await join(1);
  const workId = await person.publish();
  const id = key === 'user_id' ? person.id : workId;
  const { store } = service();
  const tables = store
    .all<{ readonly name: string }>(
      `select name from sqlite_master where type = 'table' and sql like '%${key}%'`,
    )
    .map(({ name }) => name)
    .filter((name) => !kept.includes(name));
  const rowsLeft = () =>
    tables.filter((table) => store.get(`select 1 from ${table} where ${key} = ?`, id) !== undefined);

  for (const table of tables) {
    const columns = store
      .all<Column>(`select * from pragma_table_info('${table}')`)
      .filter(({ name, notnull, dflt_value: preset }) => name === key || (notnull === 1 && preset === null));
    store.run(
      `insert or ignore into ${table} (${columns.map(({ name }) => name).join()})
       values (${columns.map(() => '?').join()})`,
      ...columns.map(({ name, type }) => (name === key ? id : type === 'text' ? '[]' : 1)),
    );
  }
  expect(rowsLeft()).toEqual(tables);
  const isIndexed = (table: string) => {
    const plan = `explain query plan select 1 from ${table} where ${key} = 1`;
    return store.get<{ readonly detail: string }>(plan)!.detail.startsWith('SEARCH');
  };
  // Only a few registrations are open at any time.
  const slow = tables.filter((table) => table !== 'registrations' && !isIndexed(table));
  expect(slow, `These need an index that begins with ${key}`).toEqual([]);
  await end(person, workId);
  await expect.poll(rowsLeft, { timeout: 10_000 }).toEqual([]);
});
