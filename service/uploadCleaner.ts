import { existsSync, rmSync } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { damagedOf } from './backup.ts';
import { databaseIn, type Store } from './store.ts';
import { day, hour } from './times.ts';

/** An unfinished post or role uploads its pictures again if they are gone. */
const maxUnusedAge = 7 * day;
/** The app downloads the AI's pictures at once, and uploads its own again. */
const maxAiAge = day;
const aiKinds = ['sent', 'made'];
/** Per person. */
const maxAiBytes = 100 * 1024 ** 2;
/** Writing a file never takes longer. */
const maxWritingTime = hour;

/** Everything that refers to a person's files. A file that isn't found here is deleted. */
const ownReferences = `
  select avatar || ' ' || background as keys from users where id = ?1
  union all select video || ' ' || blocks from works where user_id = ?1
  union all select avatar || ' ' || media from roles where user_id = ?1 and status <> 'deleted'
  union all select images from comments where user_id = ?1
  union all select images from reports where user_id = ?1
  union all select images from feedback where user_id = ?1`;

/** Operators may use anybody's files. */
const operatorReferences = `
  select cover as keys from banners
  union all select cover || ' ' || video from tutorials
  union all select distinct notice from notifications where type = 6`;

/** Without the first \b, a long run of letters would take quadratic time. */
const keysIn = (text: string) => text.match(/\b[a-z]+\/\d+\/[\da-f]{32}\.[a-z\d]+\b(?!\.)/g) ?? [];

/** The user who has uploaded a file. Only their rows refer to it: see `keyOf` in uploads.ts. */
export const ownerOf = (key: string) => Number(key.split('/')[1]);
const originalOf = (copy: string) => copy.replace(/^smaller\/\w+/, 'uploads').replace(/\.webp$/, '');

interface StoredFile {
  /** Below the data folder. */
  readonly path: string;
  readonly size: number;
  readonly changedAt: number;
}

/** Deletes uploaded files that nobody needs any more. */
export class UploadCleaner {
  readonly #folder: string;
  readonly #store: Store;
  readonly #startedAt = Date.now();

  constructor(dataFolder: string, store: Store) {
    this.#folder = dataFolder;
    this.#store = store;
  }

  /** Deletes the files that this text names, and their copies, unless something still refers to them. */
  async removeUnused(text: string, operatorKeys = this.#operatorKeys()): Promise<void> {
    const sizes = await this.#namesIn('smaller');
    // Everything from here on is synchronous, so no new reference can appear in between.
    const keys = keysIn(text).filter((key) => !operatorKeys.has(key));
    const used = new Set(
      [...new Set(keys.map(ownerOf))].flatMap((id) => [...this.#keysOf(ownReferences, id)]),
    );
    for (const key of keys) {
      if (used.has(key)) continue;
      this.#remove(`uploads/${key}`);
      for (const size of sizes) this.#remove(`smaller/${size}/${key}.webp`);
    }
  }

  /** Deletes the person's oldest AI pictures when there are too many. */
  async limitAiPictures(userId: number): Promise<void> {
    const files = await Promise.all(aiKinds.map((kind) => this.#filesIn('uploads', kind, String(userId))));
    const newestFirst = files.flat().toSorted((one, other) => other.changedAt - one.changedAt);
    let bytes = 0;
    const excess = newestFirst.filter(({ size }) => (bytes += size) > maxAiBytes);
    if (excess.length > 0) await this.removeUnused(excess.map(({ path }) => path).join(' '));
  }

  /** Deletes old files that nothing refers to, and what interrupted uploads have left. */
  async clean(): Promise<void> {
    // The copy that replaces a damaged database doesn't know the latest works.
    if (existsSync(damagedOf(databaseIn(this.#folder)))) return;
    const operatorKeys = this.#operatorKeys();
    const sizes = await this.#namesIn('smaller');
    const isAbandoned = ({ changedAt }: StoredFile) =>
      changedAt < Math.max(this.#startedAt, Date.now() - maxWritingTime);
    for (const kind of await this.#namesIn('uploads')) {
      const maxAge = aiKinds.includes(kind) ? maxAiAge : maxUnusedAge;
      for (const userId of await this.#namesIn('uploads', kind)) {
        // Accounts keep their row forever, so this one belongs to another database, which may come back.
        if (!this.#store.get('select 1 from users where id = ?', Number(userId))) continue;
        const files = await this.#filesIn('uploads', kind, userId);
        const old = files.filter(({ changedAt }) => changedAt < Date.now() - maxAge);
        if (old.length > 0) {
          await this.removeUnused(old.map(({ path }) => path).join(' '), operatorKeys);
        }
        const originals = new Set(files.map(({ path }) => path));
        const copies = await Promise.all(sizes.map((size) => this.#filesIn('smaller', size, kind, userId)));
        const leftovers = [
          ...files.filter(({ path }) => /\.[\da-f]{8}$/.test(path)),
          ...copies.flat().filter(({ path }) => !originals.has(originalOf(path))),
        ];
        for (const file of leftovers) if (isAbandoned(file)) this.#remove(file.path);
      }
    }
  }

  #remove(path: string): void {
    rmSync(join(this.#folder, path), { force: true });
  }

  #operatorKeys(): ReadonlySet<string> {
    return this.#keysOf(operatorReferences);
  }

  #keysOf(sql: string, ...values: readonly number[]): ReadonlySet<string> {
    const rows = this.#store.all<{ readonly keys: string }>(sql, ...values);
    return new Set(rows.flatMap(({ keys }) => keysIn(keys)));
  }

  #namesIn(...folder: readonly string[]): Promise<readonly string[]> {
    return readdir(join(this.#folder, ...folder)).catch(() => []);
  }

  async #filesIn(...folder: readonly string[]): Promise<readonly StoredFile[]> {
    const found = (await this.#namesIn(...folder)).map(async (name) => {
      const path = [...folder, name].join('/');
      const info = await stat(join(this.#folder, path)).catch(() => undefined);
      return info ? [{ path, size: info.size, changedAt: info.mtimeMs }] : [];
    });
    return (await Promise.all(found)).flat();
  }
}
