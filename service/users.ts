import { randomInt } from 'node:crypto';
import { setImmediate } from 'node:timers/promises';
import { notFound, Refusal } from './reply.ts';
import type { Store } from './store.ts';

/** A row of `users`. */
interface User {
  readonly id: number;
  readonly nickname: string;
  /** This and the background are keys of uploads, or empty. */
  readonly avatar: string;
  readonly background: string;
  readonly bio: string;
  readonly gender: string;
  readonly birthday: string;
  readonly zenva_id: string;
  readonly has_chosen_zenva_id: 0 | 1;
  /** "active", "BANNED" or "DELETED". */
  readonly status: string;
  readonly ban_reason: string | null;
  /** ISO 8601, like the other times. */
  readonly banned_until: string | null;
  readonly created_at: string;
  readonly last_login_at: string;
  readonly following_count: number;
  readonly follower_count: number;
}

export const noUser = () => notFound('用户不存在或已注销');

export class Users {
  readonly #store: Store;
  readonly #endActions: ((userId: number) => unknown)[] = [];

  constructor(store: Store) {
    this.#store = store;
    store.migrate('users');
    this.onEnd((userId) => store.deleteSome('follows', 'follower_id = ?1 or followed_id = ?1', userId));
  }

  create(nickname: string): User {
    // Devices store drawings under their owner's id. Sequential ids would start again with a new database, and new
    // users would open the drawings of strangers.
    const id = randomInt(2 ** 40, 2 ** 48);
    const now = new Date().toISOString();
    this.#store.run(
      'insert into users (id, nickname, zenva_id, created_at, last_login_at) values (?, ?, ?, ?, ?)',
      id,
      nickname,
      this.#freeZenvaId(),
      now,
      now,
    );
    return this.find(id)!;
  }

  find(id: number): User | undefined {
    return this.#store.get('select * from users where id = ?', id);
  }

  /** Refuses unknown ids and ended accounts. */
  findExisting(id: number): User {
    const user = this.find(id);
    if (!user || user.status === 'DELETED') throw noUser();
    return user;
  }

  /** Refuses restricted accounts. */
  checkMayAct(id: number): void {
    const user = this.find(id);
    if (user && isRestricted(user)) throw new Refusal(400_741, '账号当前处于限制状态，暂不支持此操作');
  }

  /**
   * Registers an action that deletes an account's data when the account ends. To keep other requests fast, an action
   * may delete only a part and return true: then it is called again.
   */
  onEnd(action: (userId: number) => unknown): void {
    this.#endActions.push(action);
  }

  /** Erases a person's data. The row and its id stay, since other rows refer to them. */
  async end(id: number): Promise<void> {
    const run = (actions: readonly ((userId: number) => unknown)[]) =>
      this.#store.transaction(() => actions.filter((action) => action(id) === true));
    let unfinished = run(this.#endActions);
    this.#store.run(
      `update users set nickname = '已注销用户', avatar = '', background = '', bio = '', gender = '', birthday = '',
       zenva_id = '-' || id, status = 'DELETED' where id = ?`,
      id,
    );
    while (unfinished.length > 0) {
      await setImmediate();
      unfinished = run(unfinished);
    }
  }

  #freeZenvaId(): string {
    for (;;) {
      const zenvaId = String(randomInt(100_000_000, 1_000_000_000));
      if (!this.#store.get('select 1 from users where zenva_id = ?', zenvaId)) return zenvaId;
    }
  }
}

/** A restriction with an end date expires by itself. */
export function isRestricted({ status, banned_until: end }: User): boolean {
  return status === 'BANNED' && (end === null || Date.parse(end) > Date.now());
}
