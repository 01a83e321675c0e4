import { close, existsSync, fdatasync, mkdirSync, open, readFileSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import sqlite, { type BindValues, type Database, type Statement } from 'node-sqlite3-wasm';
import { doSome } from './every.ts';
import { deletedSince } from './reply.ts';
import { searchTokens } from './searchTokens.ts';

export type Value = string | number | null | Uint8Array;

const maxStatements = 500;

export const databaseIn = (dataFolder: string) => join(dataFolder, 'zenvo.db');

/** The service's database. `schema.sql` shows its tables. */
export class Store {
  readonly #file: string;
  readonly #database: Database;
  readonly #migrations: URL;
  /** Prepared statements for reuse, the least recently used first. */
  readonly #statements = new Map<string, Statement>();
  #isFlushing = false;

  /** The caller has locked the data folder, so a lock file found here was left by a process that died. */
  constructor(file: string, migrations = new URL('migrations/', import.meta.url)) {
    this.#file = file;
    this.#migrations = migrations;
    mkdirSync(dirname(file), { recursive: true });
    rmSync(`${file}.lock`, { recursive: true, force: true });
    this.#database = new sqlite.Database(file);
    for (const setting of [
      // This has to come first: without shared memory, WAL needs the exclusive lock.
      'locking_mode = exclusive',
      'journal_mode = wal',
      'synchronous = normal',
      // Makes "insert or replace" fire the triggers on deletion, too.
      'recursive_triggers = on',
      // 32 MB
      'cache_size = -32768',
    ]) {
      this.#database.exec(`pragma ${setting}`);
    }
    // Triggers call this to keep the full-text indexes.
    this.#database.function('search_tokens', (text) => searchTokens(typeof text === 'string' ? text : ''), {
      deterministic: true,
    });
    this.#database.exec(
      'create table if not exists migrations (family text primary key, steps integer not null)',
    );
  }

  /**
   * Brings a family's tables up to date: runs the steps `migrations/FAMILY.1.sql`, `FAMILY.2.sql` and so on that this
   * database hasn't run yet. Never edit a released step, add the next one.
   */
  migrate(family: string): void {
    const fileOf = (step: number) => new URL(`${family.replace(' ', '-')}.${step}.sql`, this.#migrations);
    this.transaction(() => {
      const row = this.get<{ readonly steps: number }>(
        'select steps from migrations where family = ?',
        family,
      );
      const done = row?.steps ?? 0;
      let step = done;
      for (; existsSync(fileOf(step + 1)); step += 1) {
        this.#database.exec(readFileSync(fileOf(step + 1), 'utf8'));
      }
      if (step > done) this.run('insert or replace into migrations values (?, ?)', family, step);
    });
  }

  get<Row>(sql: string, ...values: readonly Value[]): Row | undefined {
    return this.all<Row>(sql, ...values)[0];
  }

  all<Row>(sql: string, ...values: readonly Value[]): readonly Row[] {
    return this.#use(sql, (statement) => statement.all(values as BindValues) as Row[]);
  }

  run(sql: string, ...values: readonly Value[]): { readonly changes: number; readonly id: number } {
    const { changes, lastInsertRowid } = this.#use(sql, (statement) => statement.run(values as BindValues));
    return { changes, id: Number(lastInsertRowid) };
  }

  /** Reuses prepared statements: preparing one takes longer than running most. A failed one can't be used again. */
  #use<T>(sql: string, action: (statement: Statement) => T): T {
    const statement = this.#statements.get(sql) ?? this.#database.prepare(sql);
    this.#statements.delete(sql);
    try {
      const result = action(statement);
      this.#statements.set(sql, statement);
      return result;
    } finally {
      if (!this.#statements.has(sql)) statement.finalize();
      const [oldest] = this.#statements;
      if (oldest && this.#statements.size > maxStatements) {
        this.#statements.delete(oldest[0]);
        oldest[1].finalize();
      }
    }
  }

  /**
   * Creates a row for a person unless the same request has already created it, which happens when the answer was lost.
   * Returns the row's id. `create` must store the request's id in the row. Refuses if `retireRequest` was called.
   */
  once(table: string, userId: number, requestId: string | null, create: () => number): number {
    return this.transaction(() => {
      const isGone = 'select 1 from deleted_requests where user_id = ? and request_id = ?';
      if (this.get(isGone, userId, requestId)) throw deletedSince();
      const known = this.get<{ readonly id: number }>(
        `select id from ${table} where user_id = ? and request_id = ?`,
        userId,
        requestId,
      );
      return known?.id ?? create();
    });
  }

  /** Call this when deleting what a request has created: repeating it, however late, must not create it again. */
  retireRequest(userId: number, requestId: string | null): void {
    if (requestId === null) return;
    this.run('insert or ignore into deleted_requests values (?, ?)', userId, requestId);
  }

  /** Deletes rows for about 10 ms, so that other requests needn't wait. Returns whether there may be more. */
  deleteSome(table: string, condition: string, ...values: readonly Value[]): boolean {
    const few = `select rowid from ${table} where ${condition} limit 20`;
    return doSome(() => this.run(`delete from ${table} where rowid in (${few})`, ...values).changes > 0);
  }

  /** Joins a transaction that is already open. The action must be synchronous. */
  transaction<T>(action: () => T): T {
    if (this.#database.inTransaction) return action();
    this.#database.exec('begin immediate');
    try {
      const result = action();
      this.#database.exec('commit');
      return result;
    } catch (error) {
      this.rollBack();
      throw error;
    }
  }

  /** On a full disk SQLite has already rolled back, and doing it again would fail. */
  rollBack(): void {
    if (this.#database.inTransaction) this.#database.exec('rollback');
  }

  /**
   * Flushes the latest changes to the disk, without blocking requests. Otherwise the system may take half a minute, and
   * a power cut in that time would lose them.
   */
  flush(): void {
    // A slow disk would otherwise keep all of Node's threads for files busy.
    if (this.#isFlushing) return;
    this.#isFlushing = true;
    const end = () => (this.#isFlushing = false);
    open(`${this.#file}-wal`, 'r+', (error, log) => {
      if (error) end();
      else fdatasync(log, () => close(log, end));
    });
  }

  close(): void {
    for (const statement of this.#statements.values()) statement.finalize();
    this.#database.close();
  }
}
