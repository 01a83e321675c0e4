import { Hono } from 'hono';
import * as v from 'valibot';
import { bodyOf, ok } from '../reply.ts';
import type { Member } from '../service.ts';
import type { Accounts } from './accounts.ts';
import { maskMobile } from './smsCodes.ts';

/** Lets people delete their account. They confirm it with a text message code, and can cancel it for a week. */
export function accountDeletionRoutes(accounts: Accounts): Hono<Member> {
  const { identities, codes, proofs, deletions, sessions, users } = accounts;

  return new Hono<Member>()
    .get('/users/me/account-deletion/status', (context) =>
      ok(context, deletions.statusOf(context.var.userId)),
    )
    .post('/users/me/account-deletion/sms/send', (context) => {
      const { key } = identities.mobileOf(context.var.userId);
      codes.send(context, key, 'ACCOUNT_DELETION');
      return ok(context, { success: true, maskedPhone: maskMobile(key) });
    })
    .post('/users/me/account-deletion/sms/verify', async (context) => {
      const { userId } = context.var;
      const { code } = await bodyOf(context, v.object({ code: v.string() }));
      codes.use(context, identities.mobileOf(userId).key, 'ACCOUNT_DELETION', code);
      const { token, expiresAt } = proofs.issue(userId, 'deletion');
      return ok(context, { verificationToken: token, expiresAt });
    })
    .post('/users/me/account-deletion/confirm', async (context) => {
      const { userId } = context.var;
      const { verificationToken } = await bodyOf(context, v.object({ verificationToken: v.string() }));
      // If this repeats a request whose answer was lost, the proof has been used already.
      if (!deletions.isPending(userId)) {
        users.checkMayAct(userId);
        if (identities.find(userId, 'MOBILE')) proofs.check(userId, 'deletion', verificationToken);
        deletions.request(userId);
        // After signing in again, the app asks whether to keep the account.
        sessions.endOthers(context, userId);
        proofs.revoke(userId, 'deletion');
      }
      return ok(context, deletions.statusOf(userId));
    })
    .post('/users/me/account-deletion/cancel', (context) => {
      deletions.cancel(context.var.userId);
      return ok(context);
    });
}
