/*
 * Keeps a record of each requested deletion and carries it out once the week is over. A request is
 * pending until it is canceled or finalized. `finish`, which runs every hour and before each
 * sign-in, goes through the pending requests that are due: it cancels those whose owner has come
 * back and ends the other accounts. The record outlives the account, so a finalized deletion isn't
 * picked up again.
 */
import { badRequest } from '../reply.ts';
import type { Service } from '../service.ts';
import { lifetime } from '../sessions.ts';
import type { Store } from '../store.ts';
import { day, hour, minute } from '../times.ts';
import type { Uploads } from '../uploads.ts';
import type { Users } from '../users.ts';

const coolingPeriod = 7 * day;

interface Deletion {
  readonly user_id: number;
  readonly requested_at: number;
  readonly ends_at: number;
  readonly canceled_at: number | null;
  readonly finalized_at: number | null;
  /** The latest session id of all users at the time of the request. */
  readonly last_session: number;
}

/** Accounts that are to be deleted. Their owners can cancel that for a week. */
export class Deletions {
  readonly #store: Store;
  readonly #users: Users;
  readonly #uploads: Uploads;
  /**
   * Accounts being ended right now. Their records still look due until the work is done, so a
   * second `finish` in the meantime would start it again.
   */
  readonly #ending = new Set<number>();

  constructor({ store, users, uploads, every }: Service) {
    this.#store = store;
    this.#users = users;
    this.#uploads = uploads;
    store.migrate('deletions');
    every(hour, () => this.finish());
  }

  isPending(userId: number): boolean {
    const deletion = this.#of(userId);
    return deletion !== undefined && deletion.canceled_at === null && deletion.finalized_at === null;
  }

  /**
   * Replaces an earlier record, such as a canceled one. Callers check `isPending` first, as a
   * repeated request would start the week anew. Without any sessions the latest id is 0, so each
   * later one counts as newer.
   */
  request(userId: number): void {
    const now = Date.now();
    this.#store.run(
      `insert or replace into deletions (user_id, requested_at, ends_at, last_session)
       values (?, ?, ?, (select coalesce(max(id), 0) from sessions))`,
      userId,
      now,
      now + coolingPeriod,
    );
  }

  cancel(userId: number): void {
    if (!this.isPending(userId)) throw badRequest('当前账号没有进行中的注销申请');
    this.#cancel(userId);
  }

  statusOf(userId: number) {
    const deletion = this.#of(userId);
    if (!deletion) return { status: 'NONE' };
    const text = (time: number | null) => (time === null ? null : new Date(time).toISOString());
    return {
      status: deletion.finalized_at ? 'FINALIZED' : deletion.canceled_at ? 'CANCELED' : 'PENDING',
      requestedAt: text(deletion.requested_at),
      coolingPeriodEndsAt: dayText(deletion.ends_at),
      canceledAt: text(deletion.canceled_at),
      finalizedAt: text(deletion.finalized_at),
    };
  }

  /** Deletes accounts after their week. Signing in again, and staying signed in, cancels the deletion. */
  finish(): void {
    const due = this.#store.all<Deletion>(
      'select * from deletions where canceled_at is null and finalized_at is null and ends_at <= ?',
      Date.now(),
    );
    for (const { user_id: userId, requested_at: requestedAt, last_session: lastSession } of due) {
      // Looks for a session that is still usable and either was opened after the request or has
      // been renewed since. If access lasted an hour, a session from before a request at 12:00
      // would end by 13:00, so an end after 13:01 shows a renewal. A session that has run out by
      // now doesn't count.
      const hasReturned = this.#store.get(
        `select 1 from sessions where user_id = ? and is_replaced = 0 and refresh_ends > ?
           and (id > ? or access_ends > ?)`,
        userId,
        Date.now(),
        lastSession,
        // Renewed since. The app signs out after the request, unless it got no answer.
        requestedAt + lifetime.access + minute,
      );
      // Not awaited, so that signing in doesn't wait for other people's deletions. `#finalize`
      // catches its own errors, so no rejection goes unhandled.
      if (hasReturned) this.#cancel(userId);
      else if (!this.#ending.has(userId)) void this.#finalize(userId);
    }
  }

  /** If this fails, the next call of `finish` tries again. */
  async #finalize(userId: number): Promise<void> {
    this.#ending.add(userId);
    try {
      await this.#users.end(userId);
      await this.#uploads.removeOf(userId);
      // Has to come last: if a step above throws, the record stays due. Both steps may therefore
      // run more than once for an account.
      this.#store.run('update deletions set finalized_at = ? where user_id = ?', Date.now(), userId);
    } catch (error) {
      console.error('An account could not be deleted:', error);
    } finally {
      this.#ending.delete(userId);
    }
  }

  /**
   * Doesn't check the state itself: `cancel` and `finish` only get here with a pending request.
   */
  #cancel(userId: number): void {
    this.#store.run('update deletions set canceled_at = ? where user_id = ?', Date.now(), userId);
  }

  #of(userId: number): Deletion | undefined {
    return this.#store.get('select * from deletions where user_id = ?', userId);
  }
}

/** The app shows this text as it is. */
function dayText(time: number): string {
  // The zone is fixed, so the text doesn't depend on the server's: 12:00 UTC reads as 20:00.
  return new Intl.DateTimeFormat('zh-CN', {
    dateStyle: 'long',
    timeStyle: 'short',
    timeZone: 'Asia/Shanghai',
  }).format(time);
}
