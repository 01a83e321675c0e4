import { mkdirSync, rmSync } from 'node:fs';
import { dirname } from 'node:path';
import sqlite, { type BindValues, type Database } from 'node-sqlite3-wasm';

export type Value = string | number | null | Uint8Array;

/** The service's database. Every family of endpoints defines its own tables. */
export class Store {
  readonly #database: Database;

  /** Only one process may open a file: the caller holds its folder, so a lock found here is a dead one's. */
  constructor(file: string) {
    mkdirSync(dirname(file), { recursive: true });
    rmSync(`${file}.lock`, { recursive: true, force: true });
    this.#database = new sqlite.Database(file);
    // In this order: the log mode needs the exclusive lock, for want of shared memory.
    for (const setting of ['locking_mode = exclusive', 'journal_mode = wal', 'synchronous = normal']) {
      this.#database.exec(`pragma ${setting}`);
    }
  }

  /** Creates what is missing: statements with "if not exists". */
  define(tables: string): void {
    this.#database.exec(tables);
  }

  get<Row>(sql: string, ...values: readonly Value[]): Row | undefined {
    return (this.#database.get(sql, values as BindValues) as Row | null) ?? undefined;
  }

  all<Row>(sql: string, ...values: readonly Value[]): readonly Row[] {
    return this.#database.all(sql, values as BindValues) as Row[];
  }

  run(sql: string, ...values: readonly Value[]): { readonly changes: number; readonly id: number } {
    const { changes, lastInsertRowid } = this.#database.run(sql, values as BindValues);
    return { changes, id: Number(lastInsertRowid) };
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
    this.#database.close();
  }
}
