/*
 * Lets signed-in people read their own record and manage the ways they sign in. Phone numbers and
 * social accounts both go through `bind`, which reports another holder instead of taking the
 * identity away, unless it is forced to. Changing a phone number takes two steps: a code sent to
 * the old number earns a proof, and `/bind-mobile` then wants that proof together with a code sent
 * to the new number. Unbinding is for social accounts and never removes the last way in.
 */
import { Hono, type Context } from 'hono';
import * as v from 'valibot';
import { badRequest, bodyOf, ok } from '../reply.ts';
import type { Member } from '../service.ts';
import { day } from '../times.ts';
import type { Accounts } from './accounts.ts';
import { identityKinds, type Identity, type SocialKind } from './identities.ts';
import { ownRecord } from './ownRecord.ts';
import { maskMobile, mobileField } from './smsCodes.ts';
import { socialAccount } from './testAccess.ts';

const rebindInterval = 30 * day;

/** The user's own account, and its ways to sign in. */
export function meRoutes(accounts: Accounts): Hono<Member> {
  const { identities, codes, proofs, uploads, users } = accounts;

  /** Binds an identity. If another account has it, the answer names that account, unless `isForced` takes it over. */
  const bind = (context: Context, userId: number, identity: Identity, isForced: boolean) => {
    const holder = identities.holderOf(identity.kind, identity.key);
    if (holder && holder.user_id !== userId && !isForced) {
      const { nickname, avatar } = users.find(holder.user_id)!;
      const boundAccount = {
        nickname,
        avatar: avatar && uploads.urlOf(context, avatar),
        name: identity.name,
      };
      return ok(context, { success: false, alreadyBound: true, boundAccount });
    }
    // Skipped if the identity is already theirs. Binding it again would delete the row first, find
    // nothing left to replace and store `changed_at` as null, so a recent change of number would
    // be forgotten.
    if (holder?.user_id !== userId) identities.bind(userId, identity);
    return ok(context, { success: true });
  };

  const bindSocial = (kind: SocialKind, label: string) => async (context: Context<Member>) => {
    const { userId } = context.var;
    const { token, force } = await bodyOf(context, v.object({ token: v.string(), force: v.boolean() }));
    const identity = { kind, ...socialAccount(context, token) };
    const own = identities.find(userId, kind);
    // `force` takes an identity over from another account, but doesn't replace the person's own: a
    // second account of the same network is refused either way.
    if (own && own.key !== identity.key) throw badRequest(`当前账号已绑定其他${label}账号，请先解绑`);
    return bind(context, userId, identity, force);
  };

  const me = new Hono<Member>()
    .get('/', (context) => ok(context, ownRecord(context, accounts, context.var.userId)))
    .get('/auth-bindings', (context) => {
      const { userId } = context.var;
      const items = identityKinds.map((kind) => {
        const identity = identities.find(userId, kind);
        return {
          identityType: kind,
          bound: identity !== undefined,
          // A social network's id means nothing to people.
          identifier: kind === 'MOBILE' ? (identity?.key ?? '') : '',
          name: identity?.name ?? '',
        };
      });
      return ok(context, { items });
    })
    .post('/bind-mobile', async (context) => {
      const { userId } = context.var;
      const { mobile, code, token } = await bodyOf(
        context,
        v.object({ mobile: mobileField, code: v.string(), token: v.optional(v.string()) }),
      );
      const own = identities.find(userId, 'MOBILE');
      if (own?.key === mobile) {
        // A proof that is still valid hasn't led to a change yet, so the person has really entered
        // their current number. After a change the proof is revoked, and the same request is then
        // taken for a repeat.
        if (token !== undefined && proofs.isValid(userId, 'rebind', token)) {
          throw badRequest('新手机号不能与当前手机号相同');
        }
        // This repeats a request whose answer was lost.
        return ok(context, { success: true });
      }
      // Without a proof, only an account that has no number yet may go on.
      if (token !== undefined) proofs.check(userId, 'rebind', token);
      else if (own) throw badRequest('当前账号已绑定手机号');
      // A first number is confirmed with a LOGIN code, a changed one with a code for that purpose,
      // so the app has to request the matching scene.
      codes.use(context, mobile, token === undefined ? 'LOGIN' : 'MOBILE_REBIND_NEW', code);
      const answer = bind(context, userId, { kind: 'MOBILE', key: mobile, name: maskMobile(mobile) }, false);
      // `bind` may have answered that another account holds the number. The proof then stays
      // valid, and the person can try a different number without confirming the old one again.
      if (identities.find(userId, 'MOBILE')?.key === mobile) proofs.revoke(userId, 'rebind');
      return answer;
    })
    .post('/mobile-rebind/verify-old-code', async (context) => {
      const { userId } = context.var;
      const { code } = await bodyOf(context, v.object({ code: v.string() }));
      const { key, changed_at: changed } = identities.mobileOf(userId);
      // `changed_at` is null for a number that replaced none, so the first change is possible at
      // once. After that, a change is refused on day 29 and allowed once 30 full days have passed.
      // Checking this before the code means that a refusal doesn't use the code up.
      if (changed !== null && Date.now() - changed < rebindInterval) {
        throw badRequest('一个账号30天内只能更换一次手机号');
      }
      codes.use(context, key, 'MOBILE_REBIND_OLD', code);
      return ok(context, { success: true, token: proofs.issue(userId, 'rebind').token });
    })
    .post('/bind-wechat', bindSocial('WECHAT', '微信'))
    .post('/bind-qq', bindSocial('QQ', 'QQ'))
    .post('/bind-douyin', bindSocial('DOUYIN', '抖音'));

  return new Hono<Member>().route('/users/me', me).post('/auth/unbind', async (context) => {
    const { userId } = context.var;
    // Accepts any case: `wechat` becomes `WECHAT` before it is compared with the known kinds.
    const { identityType: kind } = await bodyOf(
      context,
      v.object({ identityType: v.pipe(v.string(), v.toUpperCase(), v.picklist(identityKinds)) }),
    );
    if (kind === 'MOBILE') throw badRequest('手机号不支持解绑，可以更换');
    const all = identities.of(userId);
    // If the only identity is of another kind, the request goes on, removes nothing and succeeds,
    // so repeating an unbinding does no harm.
    if (all.length === 1 && all[0]!.kind === kind) {
      throw badRequest('这是当前账号唯一的登录方式，请先绑定手机号');
    }
    identities.unbind(userId, kind);
    return ok(context, { success: true });
  });
}
