import { mkdirSync, rmSync } from 'node:fs';
import { dirname } from 'node:path';
import sqlite, { type BindValues, type Database, type Statement } from 'node-sqlite3-wasm';
import { searchTokens } from './searchTokens.ts';

export type Value = string | number | null | Uint8Array;

const mostStatements = 500;

/** The service's database. Every family of endpoints defines its own tables. */
export class Store {
  readonly #database: Database;
  /** Prepared for the next time; the ones used last at the end. */
  readonly #statements = new Map<string, Statement>();

  /** Only one process may open a file: the caller holds its folder, so a lock found here is a dead one's. */
  constructor(file: string) {
    mkdirSync(dirname(file), { recursive: true });
    rmSync(`${file}.lock`, { recursive: true, force: true });
    this.#database = new sqlite.Database(file);
    // The first two in this order: the log mode needs the exclusive lock, for want of shared memory. Triggers have
    // "insert or replace" count as a deletion too. Up to 64 MB of what is read stays in memory, for files are slow.
    for (const setting of [
      'locking_mode = exclusive',
      'journal_mode = wal',
      'synchronous = normal',
      'recursive_triggers = on',
      'cache_size = -65536',
    ]) {
      this.#database.exec(`pragma ${setting}`);
    }
    // For the triggers that keep the full-text indexes.
    this.#database.function('search_tokens', (text) => searchTokens(typeof text === 'string' ? text : ''), {
      deterministic: true,
    });
    this.#database.exec(
      'create table if not exists migrations (family text primary key, steps integer not null)',
    );
  }

  /**
   * Brings a family's tables to their present form. Each step is SQL that runs once on every database, in its place:
   * add steps at the end, and leave alone what others may have run.
   */
  migrate(family: string, steps: readonly string[]): void {
    this.transaction(() => {
      const row = this.get<{ readonly steps: number }>(
        'select steps from migrations where family = ?',
        family,
      );
      const missing = steps.slice(row?.steps ?? 0);
      if (missing.length === 0) return;
      for (const step of missing) this.#database.exec(step);
      this.run('insert or replace into migrations values (?, ?)', family, steps.length);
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

  /** Preparing a statement takes longer than most take to run. One that has failed can't be used again. */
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
      if (oldest && this.#statements.size > mostStatements) {
        this.#statements.delete(oldest[0]);
        oldest[1].finalize();
      }
    }
  }

  /**
   * Creates a row of a person, unless the same request has already done so and its answer was lost. Returns the row's id.
   * `create` has to store the request's id with the row.
   */
  once(table: string, userId: number, requestId: string | null, create: () => number): number {
    return this.transaction(() => {
      const known = this.get<{ readonly id: number }>(
        `select id from ${table} where user_id = ? and request_id = ?`,
        userId,
        requestId,
      );
      return known?.id ?? create();
    });
  }

  /** Deletes rows for some milliseconds, so as not to keep others waiting, and tells whether there may be more. */
  deleteSome(table: string, condition: string, ...values: readonly Value[]): boolean {
    const few = `select rowid from ${table} where ${condition} limit 20`;
    const end = performance.now() + 10;
    while (this.run(`delete from ${table} where rowid in (${few})`, ...values).changes > 0) {
      if (performance.now() > end) return true;
    }
    return false;
  }

  /** All of it or nothing. The action must not wait for anything. */
  transaction<T>(action: () => T): T {
    if (this.#database.inTransaction) return action();
    this.#database.exec('begin immediate');
    try {
      const result = action();
      this.#database.exec('commit');
      return result;
    } catch (error) {
      this.#database.exec('rollback');
      throw error;
    }
  }

  close(): void {
    for (const statement of this.#statements.values()) statement.finalize();
    this.#database.close();
  }
}

/**
 * For a migration: a number that always tells how many rows of a table refer to its row, however they come and go.
 * countRows('follows', 'follower_id', 'users.following_count')
 */
export function countRows(table: string, reference: string, counter: string): string {
  const [counted, column] = counter.split('.');
  const trigger = (event: string, row: string, change: string) => `
    create trigger ${table}_${event}_${column} after ${event} on ${table} begin
      update ${counted} set ${column} = ${column} ${change} where id = ${row}.${reference};
    end;`;
  return trigger('insert', 'new', '+ 1') + trigger('delete', 'old', '- 1');
}
