import { existsSync, rmSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { setImmediate, setTimeout } from 'node:timers/promises';
import { damagedOf } from './backup.ts';
import { doSome } from './every.ts';
import { databaseIn, type Store } from './store.ts';
import { day } from './times.ts';

const maxAiBytes = 100 * 1024 ** 2;
/** Smaller pictures count as this much, which also limits their number. */
const minAiBytes = 64 * 1024;

/** Operators may use anybody's files. */
const operatorReferences = `
  select cover as keys from banners
  union all select cover || ' ' || video from tutorials
  union all select distinct notice from notifications where type = 6`;

/** Without the first \b, a long run of letters would take quadratic time. */
const keysIn = (text: string) => text.match(/\b[a-z]+\/\d+\/[\da-f]{32}\.[a-z\d]+\b(?!\.)/g) ?? [];

/** The user who has uploaded a file. Only their rows refer to it: see `keyOf` in uploads.ts. */
export const ownerOf = (key: string) => Number(key.split('/')[1]);
export const isForAi = (key: string) => /^(sent|made)\//.test(key);

/**
 * When to delete an unused file: unfinished posts and roles upload their pictures again if they are gone. The app
 * downloads the AI's pictures at once, and uploads its own again.
 */
const endOf = (key: string) => Date.now() + (isForAi(key) ? day : 7 * day);

export const copyWidths = [360, 480, 720, 1080, 1200];
export const copyOf = (key: string, width: number) => `smaller/w${width}/${key}.webp`;

/** Deletes uploaded files that nobody needs any more. The table `file_uses` says which are needed. */
export class UploadCleaner {
  readonly #folder: string;
  readonly #store: Store;

  constructor(dataFolder: string, store: Store) {
    this.#folder = dataFolder;
    this.#store = store;
  }

  /** Keeps a new file until something refers to it. A person's oldest pictures for the AI make room for new ones. */
  add(key: string, size: number): void {
    this.#store.run(
      'insert or replace into file_uses (place, row_id, key, size, ends_at) values (?, ?, ?, ?, ?)',
      isForAi(key) ? 'ai' : 'uploads',
      ownerOf(key),
      key,
      Math.max(size, minAiBytes),
      endOf(key),
    );
    if (!isForAi(key)) return;
    const excess = this.#store.all<{ readonly key: string }>(
      `select key from (
         select key, sum(size) over (order by ends_at desc, key) as total from file_uses
         where place = 'ai' and row_id = ?)
       where total > ?`,
      ownerOf(key),
      maxAiBytes,
    );
    for (const old of excess) this.#remove(old.key);
  }

  /** Deletes the files whose last use has ended. */
  async clean(): Promise<void> {
    // The copy that replaces a damaged database doesn't know the latest works.
    if (existsSync(damagedOf(databaseIn(this.#folder)))) return;
    const rows = this.#store.all<{ readonly keys: string }>(operatorReferences);
    const operatorKeys = new Set(rows.flatMap(({ keys }) => keysIn(keys)));
    while (doSome(() => this.#endNextUse(operatorKeys))) await setTimeout(100);
  }

  /** Adds files that the database doesn't know: it may be older than they are, or have been replaced by its copy. */
  async addUnknown(): Promise<void> {
    const namesIn = (...path: readonly string[]) => readdir(join(this.#folder, ...path)).catch(() => []);
    for (const kind of await namesIn('uploads')) {
      for (const userId of await namesIn('uploads', kind)) {
        // Accounts keep their row forever, so this one belongs to another database, which may come back.
        if (!this.#store.get('select 1 from users where id = ?', Number(userId))) continue;
        const names = await namesIn('uploads', kind, userId);
        for (let start = 0; start < names.length; start += 500) {
          this.#store.run(
            `insert into file_uses (place, row_id, key, ends_at)
             select 'uploads', ?1, ?2 || value, ?3 from json_each(?4)
             where not exists (select 1 from file_uses where key = ?2 || value)`,
            Number(userId),
            `${kind}/${userId}/`,
            endOf(`${kind}/`),
            JSON.stringify(names.slice(start, start + 500)),
          );
          await setImmediate();
        }
      }
    }
  }

  #endNextUse(operatorKeys: ReadonlySet<string>): boolean {
    const now = Date.now();
    const ended = this.#store.get<{ readonly key: string }>(
      'select key from file_uses where ends_at < ? limit 1',
      now,
    );
    if (!ended) return false;
    const { key } = ended;
    if (operatorKeys.has(key)) {
      this.#store.run('update file_uses set ends_at = ? where key = ? and ends_at < ?', now + day, key, now);
    } else if (
      this.#store.get('select 1 from file_uses where key = ?1 and ifnull(ends_at, ?2) >= ?2', key, now)
    ) {
      this.#store.run('delete from file_uses where key = ? and ends_at < ?', key, now);
    } else this.#remove(key);
    return true;
  }

  #remove(key: string): void {
    for (const path of [`uploads/${key}`, ...copyWidths.map((width) => copyOf(key, width))]) {
      rmSync(join(this.#folder, path), { force: true });
    }
    this.#store.run('delete from file_uses where key = ?', key);
  }
}
