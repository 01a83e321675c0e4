import { randomInt } from 'node:crypto';
import * as v from 'valibot';
import { readPage } from '../paging.ts';
import { ok, originOf, queryOf } from '../reply.ts';
import type { Family } from '../service.ts';
import { workTotals } from './workRecords.ts';

const hour = 3_600_000;
const day = 24 * hour;
const life = 7 * day;
const weeklyLimit = 5;

/** Without letters and digits that look alike. */
const alphabet = 'ABCDEFGHJKMNPQRSTUVWXYZ23456789';
const newCode = () => Array.from({ length: 8 }, () => alphabet[randomInt(alphabet.length)]).join('');

interface Invitation {
  readonly place: number;
  readonly code: string;
  readonly ends_at: number;
  readonly used_at: number | null;
  readonly nickname: string | null;
}

/** For SQL: where an invitation stands; ?2 is the time. */
const states = {
  ALL: 'true',
  ACTIVE: 'used_by is null and ends_at > ?2',
  USED: 'used_by is not null',
  EXPIRED: 'used_by is null and ends_at <= ?2',
};

/**
 * What earns an invitation, once for each work: publishing a picture that was made with AI in the studio, and five
 * likes.
 */
const deeds = {
  publishAiWorkCount: "source = 'studio' and statement ->> 'aiUsed'",
  work5LikesCount: 'like_count >= 5',
};

/** Said here, so that it reads the same wherever the app shows an invitation. */
function remainingText(endsAt: number, now: number): string {
  const hours = Math.ceil((endsAt - now) / hour);
  return `有效期：剩余${hours > 24 ? `${Math.ceil(hours / 24)}天` : `${hours}小时`}`;
}

/** Invitations that people have earned; with one, somebody new can join (account/registrations.ts). */
export const invitations: Family = (service, { members }) => {
  const { store, users, uploads } = service;
  store.migrate('invitations');
  users.onEnd((userId) => store.run('delete from invitations where owner_id = ?', userId));

  /** Gives out what has been earned since the last time, as far as the week allows. */
  const giveEarned = (userId: number, now: number) =>
    store.transaction(() => {
      for (const [deed, condition] of Object.entries(deeds)) {
        const earned = store.all<{ readonly deed: string }>(
          `select ?2 || id as deed from works where user_id = ?1 and ${condition}
             and not exists (select 1 from invitations where owner_id = ?1 and earned_by = ?2 || works.id)
           limit max(0, ?3 - (select count(*) from invitations where owner_id = ?1 and created_at > ?4))`,
          userId,
          deed,
          weeklyLimit,
          now - life,
        );
        for (const { deed: reason } of earned) {
          store.run(
            'insert into invitations (code, owner_id, ends_at, created_at, earned_by) values (?, ?, ?, ?, ?)',
            newCode(),
            userId,
            now + life,
            now,
            reason,
          );
        }
      }
    });

  members
    .get('/engagement/invite-page', (context) => {
      const { userId } = context.var;
      const now = Date.now();
      giveEarned(userId, now);
      const { nickname, avatar } = users.find(userId)!;
      const counts = store.get<object>(
        `select (select count(*) from invitations where owner_id = ?1 and ${states.ACTIVE}) as unusedInviteCodeCount,
           (select count(*) from invitations where owner_id = ?1 and ${states.USED}) as usedInviteCodeCount,
           (select count(*) from invitations where owner_id = ?1 and created_at > ?3) as weeklyGranted,
           ${Object.entries(deeds)
             .map(([deed, done]) => `(select count(*) from works where user_id = ?1 and ${done}) as ${deed}`)
             .join(', ')}`,
        userId,
        now,
        now - life,
      );
      const current = store.get<Invitation>(
        `select * from invitations where owner_id = ? and ${states.ACTIVE} order by ends_at limit 1`,
        userId,
        now,
      );
      return ok(context, {
        nickname,
        avatar: avatar && uploads.urlOf(context, avatar),
        ...workTotals(service, userId),
        ...counts,
        weeklyLimit,
        inviteCode: current?.code ?? '',
        expiresAt: current ? new Date(current.ends_at).toISOString() : '',
        inviteCodeRemainingText: current ? remainingText(current.ends_at, now) : '',
        type: 'app_store',
        url: originOf(context),
        copy: `我正在用「Zenvo」画画，邀请你一起来：${originOf(context)}`,
      });
    })
    .get('/engagement/invite-codes', (context) => {
      const { status } = queryOf(
        context,
        v.object({ status: v.optional(v.picklist(['ALL', 'ACTIVE', 'USED', 'EXPIRED']), 'ALL') }),
      );
      const now = Date.now();
      const page = readPage(context, { place: Infinity }, ({ place }, limit) =>
        store.all<Invitation>(
          `select invitations.rowid as place, code, ends_at, used_at, nickname
           from invitations left join users on users.id = used_by
           where owner_id = ?1 and invitations.rowid < ?3 and ${states[status]}
           order by invitations.rowid desc limit ?4`,
          context.var.userId,
          now,
          place,
          limit,
        ),
      );
      const items = page.items.map((invitation) => ({
        code: invitation.code,
        status: invitation.used_at !== null ? 'USED' : invitation.ends_at > now ? 'ACTIVE' : 'EXPIRED',
        expiresAt: new Date(invitation.ends_at).toISOString(),
        inviteCodeRemainingText: remainingText(invitation.ends_at, now),
        usedAt: invitation.used_at === null ? '' : new Date(invitation.used_at).toISOString(),
        usedBy: invitation.nickname,
      }));
      return ok(context, { ...page, items });
    });
};
