/*
 * Keeps tokens in the proofs table, each bound to a user and a purpose. The table holds only a
 * digest, so the token itself can't be read back after issue has returned it. isValid and check
 * don't use a token up: whoever carries out the step has to call revoke.
 */
import { badRequest } from '../reply.ts';
import { digest, makeToken } from '../sessions.ts';
import type { Store } from '../store.ts';
import { minute } from '../times.ts';

type Purpose = 'rebind' | 'deletion';

const proofLifetime = 10 * minute;

/** Tokens for users who have just confirmed a text message code. Each allows one sensitive step. */
export class Proofs {
  readonly #store: Store;

  constructor(store: Store) {
    this.#store = store;
    store.migrate('proofs');
  }

  issue(userId: number, purpose: Purpose): { readonly token: string; readonly expiresAt: string } {
    const token = makeToken();
    // In milliseconds. A token issued at 12:00 is refused from 12:10 on, as isValid wants ends_at
    // to be later than now.
    const ends = Date.now() + proofLifetime;
    this.#store.run(
      'insert or replace into proofs values (?, ?, ?, ?)',
      userId,
      purpose,
      digest(token),
      ends,
    );
    return { token, expiresAt: new Date(ends).toISOString() };
  }

  isValid(userId: number, purpose: Purpose, token: string): boolean {
    const proof = this.#store.get(
      'select 1 from proofs where user_id = ? and purpose = ? and token = ? and ends_at > ?',
      userId,
      purpose,
      digest(token),
      Date.now(),
    );
    return proof !== undefined;
  }

  check(userId: number, purpose: Purpose, token: string): void {
    if (!this.isValid(userId, purpose, token)) throw badRequest('身份验证已过期，请重新验证');
  }

  revoke(userId: number, purpose: Purpose): void {
    this.#store.run('delete from proofs where user_id = ? and purpose = ?', userId, purpose);
  }
}
