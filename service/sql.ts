import { existsSync } from 'node:fs';
import { createServer, type AddressInfo } from 'node:net';
import { join, resolve } from 'node:path';
import { holdDataFolder } from './dataFolder.ts';
import { Store } from './store.ts';

/*
 * For whoever runs the service: reads and changes its tables while it is stopped. Other programs lack what the triggers
 * need, which keep counts, indexes and notifications right.
 *
 *   npx tsx service/sql.ts "select * from reports"
 */
const folder = resolve(process.env.DATA ?? 'data');
const file = join(folder, 'zenvo.db');
const [sql] = process.argv.slice(2);

const holder = createServer();
await new Promise<void>((done) => holder.listen(0, done));
try {
  if (!sql) throw new Error('What shall be done? npx tsx service/sql.ts "select * from reports"');
  if (!existsSync(file)) throw new Error(`There is no ${file}`);
  const release = await holdDataFolder(folder, (holder.address() as AddressInfo).port);
  const store = new Store(file);
  try {
    for (const row of store.all<object>(sql)) console.log(JSON.stringify(row));
  } finally {
    store.close();
    release();
  }
} catch (error) {
  console.error((error as Error).message);
  process.exitCode = 1;
} finally {
  holder.close();
}
