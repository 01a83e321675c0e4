/*
 * Lets guests sign in with a phone number or a social account, and takes newcomers through
 * registration. Both sign-in routes turn the request into an identity, then either open a session
 * for its holder or answer with a registration token. With that token the app hands in an
 * invitation code, may add a phone number in the v2 steps, and completes the registration, which
 * creates the account and signs it in. The steps find their registration by the token, so they
 * share no state in memory.
 */
import { randomInt } from 'node:crypto';
import { Hono, type Context } from 'hono';
import * as v from 'valibot';
import { badRequest, bodyOf, ok } from '../reply.ts';
import { deviceOf } from '../sessions.ts';
import type { Accounts } from './accounts.ts';
import { socialKinds, type Identity } from './identities.ts';
import { ownRecord } from './ownRecord.ts';
import type { Registration } from './registrations.ts';
import { maskMobile, mobileField } from './smsCodes.ts';
import { socialAccount } from './testAccess.ts';

const mobileTaken = () => badRequest('该手机号已被其他账号绑定，请更换手机号');

/** Signing in and out, and registration. */
export function authRoutes(accounts: Accounts): Hono {
  const { attempts, identities, codes, registrations, sessions, store, users } = accounts;

  const signIn = (context: Context, userId: number) => {
    store.run('update users set last_login_at = ? where id = ?', new Date().toISOString(), userId);
    return ok(context, {
      ...sessions.open(deviceOf(context), userId),
      user: ownRecord(context, accounts, userId),
    });
  };

  /** Signs in the account with this identity, or starts a registration. */
  const signInOrRegister = (context: Context, identity: Identity) => {
    // Deletions that are due have to be looked at before a session is opened. A session newer than
    // the request counts as a return, so signing in on the eighth day could otherwise cancel a
    // deletion whose week is already over.
    accounts.deletions.finish();
    const holder = identities.holderOf(identity.kind, identity.key);
    if (holder) return signIn(context, holder.user_id);
    return ok(context, {
      needInvitation: true,
      registerToken: registrations.begin(context, identity),
    });
  };

  // One transaction covers the account, its identities and the end of the registration, so that a
  // failure halfway can't leave an account that nobody can sign in to. `identities.bind` opens
  // another transaction inside this one.
  const createAccount = (registration: Registration) =>
    store.transaction(() => {
      const { kind, key, name, mobile } = registration;
      // Another device may have registered it in the meantime.
      if (identities.holderOf(kind, key)) throw badRequest('该账号已注册，请直接登录');
      // For a phone number, `name` is just the masked number, so the nickname is made up instead.
      // The upper bound is excluded, which gives 1000 to 9999, and two people can draw the same
      // one.
      const { id } = users.create(kind === 'MOBILE' ? `创作者${randomInt(1000, 10_000)}` : name);
      identities.bind(id, { kind, key, name });
      // `bind` takes a number away from whoever has it. That is why `complete` makes sure
      // beforehand that nobody does.
      if (mobile !== null) identities.bind(id, { kind: 'MOBILE', key: mobile, name: maskMobile(mobile) });
      registrations.finish(registration, id);
      return id;
    });

  // Once the registration has a user id, a repeated request signs in to that account instead of
  // creating a second one. The check of the number is skipped then, as its holder would be this
  // very person.
  const complete = (context: Context, token: string) => {
    const registration = registrations.find(context, token);
    const { mobile, user_id: userId } = registration;
    if (mobile !== null && userId === null && identities.holderOf('MOBILE', mobile)) {
      // Somebody has taken the number in the meantime. The registration can go on without one, or with another.
      registrations.bindMobile(registration, null);
      throw mobileTaken();
    }
    return signIn(context, userId ?? createAccount(registration));
  };

  const tokenBody = v.object({ registerToken: v.string() });
  const invitationBody = v.object({
    ...tokenBody.entries,
    invitationCode: v.pipe(v.string(), v.maxLength(64)),
  });

  return new Hono()
    .post('/sms/send', async (context) => {
      // ACCOUNT_DELETION is left out on purpose: the members' route sends that code, and only to
      // the account's own number.
      const scene = v.picklist(['LOGIN', 'MOBILE_REBIND_OLD', 'MOBILE_REBIND_NEW']);
      const given = await bodyOf(context, v.object({ mobile: mobileField, scene }));
      codes.send(context, given.mobile, given.scene);
      return ok(context);
    })
    .post('/mobile/registration/check', async (context) => {
      const { mobile } = await bodyOf(context, v.object({ mobile: mobileField }));
      // Counted before the answer is given, as guests can ask about any number. A device gets 20
      // checks within 24 hours, and the 21st is refused with status 429.
      attempts.count(context, 'registrationCheck', mobile);
      return ok(context, { registered: identities.holderOf('MOBILE', mobile) !== undefined });
    })
    .post('/login/mobile', async (context) => {
      const { mobile, code } = await bodyOf(context, v.object({ mobile: mobileField, code: v.string() }));
      // Nothing looks at a result here, so signing in depends on this call throwing when the code
      // is wrong.
      codes.use(context, mobile, 'LOGIN', code);
      return signInOrRegister(context, { kind: 'MOBILE', key: mobile, name: maskMobile(mobile) });
    })
    .post('/login/oauth', async (context) => {
      const { provider, token } = await bodyOf(
        context,
        v.object({ provider: v.picklist(socialKinds), token: v.string() }),
      );
      return signInOrRegister(context, { kind: provider, ...socialAccount(context, token) });
    })
    .post('/register/complete', async (context) => {
      const { registerToken, invitationCode } = await bodyOf(context, invitationBody);
      registrations.useInvitation(context, registrations.find(context, registerToken), invitationCode);
      return complete(context, registerToken);
    })
    .post('/register/v2/bind-invitation', async (context) => {
      const { registerToken, invitationCode } = await bodyOf(context, invitationBody);
      registrations.useInvitation(context, registrations.find(context, registerToken), invitationCode);
      return ok(context, { success: true });
    })
    .post('/register/v2/bind-mobile', async (context) => {
      const { registerToken, mobile, code } = await bodyOf(
        context,
        v.object({ ...tokenBody.entries, mobile: mobileField, code: v.string() }),
      );
      const registration = registrations.find(context, registerToken);
      // If this repeats a request whose answer was lost, the code has been used already.
      if (registration.mobile !== mobile) {
        codes.use(context, mobile, 'LOGIN', code);
        // Comes after the code, so that only somebody who can read the number's messages learns
        // here that it is taken. The registration stays as it was, and another number can be
        // tried.
        if (identities.holderOf('MOBILE', mobile)) throw mobileTaken();
        registrations.bindMobile(registration, mobile);
      }
      return ok(context, { success: true });
    })
    .post('/register/v2/complete', async (context) => {
      const { registerToken } = await bodyOf(context, tokenBody);
      return complete(context, registerToken);
    })
    .post('/refresh', async (context) => {
      const { refreshToken } = await bodyOf(context, v.object({ refreshToken: v.string() }));
      // The refresh token alone tells whose session it is, so this can be a guest route and works
      // after the access token has run out.
      const { userId, tokens } = sessions.renew(context, refreshToken);
      return ok(context, { ...tokens, user: ownRecord(context, accounts, userId) });
    })
    .post('/logout', async (context) => {
      const { refreshToken } = await bodyOf(context, v.object({ refreshToken: v.string() }));
      sessions.end(refreshToken);
      return ok(context);
    });
}
