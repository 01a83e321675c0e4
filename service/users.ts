import { randomInt } from 'node:crypto';
import { setImmediate } from 'node:timers/promises';
import { notFound, Refusal } from './reply.ts';
import type { Store } from './store.ts';

/** What everybody may know of a person, and how the account stands. */
export interface User {
  readonly id: number;
  readonly nickname: string;
  /** Keys of uploaded pictures, or empty. */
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
  /** Times are texts in ISO 8601. */
  readonly banned_until: string | null;
  readonly created_at: string;
  readonly last_login_at: string;
  readonly following_count: number;
  readonly follower_count: number;
}

export class Users {
  readonly #store: Store;
  readonly #endings: ((userId: number) => unknown)[] = [];

  constructor(store: Store) {
    this.#store = store;
    store.migrate('users');
    this.onEnd((userId) => store.deleteSome('follows', 'follower_id = ?1 or followed_id = ?1', userId));
  }

  create(nickname: string): User {
    // Drawings lie on the devices under the id of their owner. Counted ids would begin again with a new database,
    // and somebody new would open a stranger's works.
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

  /** Refuses ids of nobody, and of accounts that have ended. */
  findPresent(id: number): User {
    const user = this.find(id);
    if (!user || user.status === 'DELETED') throw notFound('用户不存在或已注销');
    return user;
  }

  /** Refuses what a restricted account wants to do in the community. */
  checkMayAct(id: number): void {
    const user = this.find(id);
    if (user && isRestricted(user)) throw new Refusal(400_741, '账号当前处于限制状态，暂不支持此操作');
  }

  /**
   * Has an account's end take along what belongs to it. An action that leaves a part for later, so that nobody has to
   * wait for it, answers true and is called again.
   */
  onEnd(action: (userId: number) => unknown): void {
    this.#endings.push(action);
  }

  /** Leaves nothing of the person, but the account's id for what refers to it. Nobody can be this person from now on. */
  async end(id: number): Promise<void> {
    const takeAlong = (actions: readonly ((userId: number) => unknown)[]) =>
      this.#store.transaction(() => actions.filter((action) => action(id) === true));
    let unfinished = takeAlong(this.#endings);
    this.#store.run(
      `update users set nickname = '已注销用户', avatar = '', background = '', bio = '', gender = '', birthday = '',
       status = 'DELETED' where id = ?`,
      id,
    );
    while (unfinished.length > 0) {
      await setImmediate();
      unfinished = takeAlong(unfinished);
    }
  }

  #freeZenvaId(): string {
    for (;;) {
      const zenvaId = String(randomInt(100_000_000, 1_000_000_000));
      if (!this.#store.get('select 1 from users where zenva_id = ?', zenvaId)) return zenvaId;
    }
  }
}

/** A restriction ends by itself when its time is over. */
export function isRestricted({ status, banned_until: end }: User): boolean {
  return status === 'BANNED' && (end === null || Date.parse(end) > Date.now());
}
