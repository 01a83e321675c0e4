/*
 * Checks that ending an account leaves no rows behind, without a list of tables to maintain. It
 * reads the tables from the schema, puts one made-up row for the person into each, ends the
 * account and looks again. A new table that mentions user_id is covered unless it is added to
 * `kept`.
 */
import { expect, test } from 'vitest';
import { testCommunity } from '../../scripts/testCommunity.ts';

const { join, service } = testCommunity();

/** Deletions stay on record, and recounts are cleared twice a second anyway. */
const kept = ['deletions', 'recounts'];

interface Column {
  readonly name: string;
  readonly type: string;
  readonly notnull: 0 | 1;
  readonly dflt_value: string | null;
}

test('deleting an account empties every table with a user_id', async () => {
  const [person] = await join(1);
  const { store, users } = service();
  const tables = store
    .all<{ readonly name: string }>(
      "select name from sqlite_master where type = 'table' and sql like '%user_id%'",
    )
    .map(({ name }) => name)
    .filter((name) => !kept.includes(name));
  const rowsLeft = () =>
    tables.filter((table) => store.get(`select 1 from ${table} where user_id = ?`, person.id) !== undefined);

  for (const table of tables) {
    // Fills only user_id and the columns that are required and have no default, so that the insert
    // suits whatever table comes along.
    const columns = store
      .all<Column>(`select * from pragma_table_info('${table}')`)
      .filter(
        ({ name, notnull, dflt_value: preset }) => name === 'user_id' || (notnull === 1 && preset === null),
      );
    store.run(
      `insert or ignore into ${table} (${columns.map(({ name }) => name).join()})
       values (${columns.map(() => '?').join()})`,
      ...columns.map(({ name, type }) => (name === 'user_id' ? person.id : type === 'text' ? '[]' : 1)),
    );
  }
  // Without this, a row that the insert had ignored would let the last check pass for nothing.
  expect(rowsLeft()).toEqual(tables);
  await users.end(person.id);
  expect(rowsLeft()).toEqual([]);
});
