import { randomInt } from 'node:crypto';
import * as v from 'valibot';
import { readPage } from '../paging.ts';
import { ok, originOf, queryOf } from '../reply.ts';
import type { Family } from '../service.ts';
import { day, hour } from '../times.ts';
import { workTotals } from './workRecords.ts';

const lifetime = 7 * day;
const weeklyLimit = 5;

/** Without characters that look alike. */
const alphabet = 'ABCDEFGHJKMNPQRSTUVWXYZ23456789';
const newCode = () => Array.from({ length: 8 }, () => alphabet[randomInt(alphabet.length)]).join('');

interface Invitation {
  readonly place: number;
  readonly code: string;
  readonly ends_at: number;
  readonly used_at: number | null;
  readonly nickname: string | null;
}

/** SQL conditions; ?2 is the current time. */
const states = {
  ALL: 'true',
  ACTIVE: 'used_by is null and ends_at > ?2',
  USED: 'used_by is not null',
  EXPIRED: 'used_by is null and ends_at <= ?2',
};

/** Each earns one invitation per work: publishing an AI picture from the studio, and getting five likes. */
const achievements = {
  publishAiWorkCount: "source = 'studio' and iif(json_valid(statement), statement ->> 'aiUsed', false)",
  work5LikesCount: 'like_count >= 5',
};

function remainingText(endsAt: number, now: number): string {
  const hours = Math.ceil((endsAt - now) / hour);
  return `有效期：剩余${hours > 24 ? `${Math.ceil(hours / 24)}天` : `${hours}小时`}`;
}

/** Invitations that users have earned. New people can register with one (account/registrations.ts). */
export const invitations: Family = (service, { members }) => {
  const { store, users, uploads } = service;
  store.migrate('invitations');
  users.onEnd((userId) => store.run('delete from invitations where owner_id = ?', userId));

  /** Creates the invitations earned since the last call, up to the weekly limit. */
  const createEarned = (userId: number, now: number) =>
    store.transaction(() => {
      for (const [name, condition] of Object.entries(achievements)) {
        const earned = store.all<{ readonly reason: string }>(
          `select ?2 || id as reason from works where user_id = ?1 and ${condition}
             and not exists (select 1 from invitations where owner_id = ?1 and earned_by = ?2 || works.id)
           limit max(0, ?3 - (select count(*) from invitations where owner_id = ?1 and created_at > ?4))`,
          userId,
          name,
          weeklyLimit,
          now - lifetime,
        );
        for (const { reason } of earned) {
          store.run(
            'insert into invitations (code, owner_id, ends_at, created_at, earned_by) values (?, ?, ?, ?, ?)',
            newCode(),
            userId,
            now + lifetime,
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
      createEarned(userId, now);
      const { nickname, avatar } = users.find(userId)!;
      const counts = store.get<object>(
        `select (select count(*) from invitations where owner_id = ?1 and ${states.ACTIVE}) as unusedInviteCodeCount,
           (select count(*) from invitations where owner_id = ?1 and ${states.USED}) as usedInviteCodeCount,
           (select count(*) from invitations where owner_id = ?1 and created_at > ?3) as weeklyGranted,
           ${Object.entries(achievements)
             .map(([name, done]) => `(select count(*) from works where user_id = ?1 and ${done}) as ${name}`)
             .join(', ')}`,
        userId,
        now,
        now - lifetime,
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
