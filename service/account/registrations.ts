import type { Context } from 'hono';
import { Refusal } from '../reply.ts';
import { deviceOf, digest, makeToken } from '../sessions.ts';
import type { Store } from '../store.ts';
import type { Attempts } from './attempts.ts';
import type { Identity, IdentityKind } from './identities.ts';
import { testInvitation } from './testAccess.ts';

const registrationLife = 30 * 60_000;
/** Once there is an account, the token signs in to it: just long enough to ask again for a lost answer. */
const repeatLife = 2 * 60_000;

/** Somebody who has proved who they are, and has no account yet. */
export interface Registration {
  readonly token: string;
  readonly kind: IdentityKind;
  readonly key: string;
  readonly name: string;
  /** A number that a social account has bound on the way. */
  readonly mobile: string | null;
  readonly invitation: string;
  /** The account that has come of it. */
  readonly user_id: number | null;
}

export class Registrations {
  readonly #store: Store;
  readonly #attempts: Attempts;

  constructor(store: Store, attempts: Attempts) {
    this.#store = store;
    this.#attempts = attempts;
    store.migrate('registrations');
  }

  begin(context: Context, { kind, key, name }: Identity): string {
    this.#store.run('delete from registrations where ends_at < ?', Date.now());
    const token = makeToken();
    this.#store.run(
      'insert into registrations (token, device_id, kind, key, name, ends_at) values (?, ?, ?, ?, ?, ?)',
      digest(token),
      deviceOf(context).id,
      kind,
      key,
      name,
      Date.now() + registrationLife,
    );
    return token;
  }

  /** The token counts for its device only, and until its time is over. */
  find(context: Context, token: string): Registration {
    const registration = this.#store.get<Registration>(
      'select * from registrations where token = ? and device_id = ? and ends_at > ?',
      digest(token),
      deviceOf(context).id,
      Date.now(),
    );
    if (!registration) throw new Refusal(400, '注册验证已失效，请重新登录');
    return registration;
  }

  /** People may come without an invitation, but not with one that doesn't count. */
  invite(context: Context, { token, user_id: userId }: Registration, code: string): void {
    // Asked again, for the answer was lost: the invitation has done its part.
    if (userId !== null) return;
    const invitation = code.trim().toUpperCase();
    if (invitation !== '') this.#attempts.count(context, 'invitation', invitation);
    this.#checkInvitation(invitation);
    this.#attempts.forgive(context, invitation);
    this.#store.run('update registrations set invitation = ? where token = ?', invitation, token);
  }

  bindMobile({ token }: Registration, mobile: string | null): void {
    this.#store.run('update registrations set mobile = ? where token = ?', mobile, token);
  }

  finish({ token, invitation }: Registration, userId: number): void {
    this.#checkInvitation(invitation);
    this.#store.run(
      'update invitations set used_by = ?, used_at = ? where code = ?',
      userId,
      Date.now(),
      invitation,
    );
    this.#store.run(
      'update registrations set user_id = ?, ends_at = ? where token = ?',
      userId,
      Date.now() + repeatLife,
      token,
    );
  }

  #checkInvitation(code: string): void {
    if (code === '' || code === testInvitation) return;
    const invitation = this.#store.get<{ readonly ends_at: number; readonly used_by: number | null }>(
      'select * from invitations where code = ?',
      code,
    );
    if (!invitation) throw new Refusal(400, '邀请码无效，请检查后重试');
    if (invitation.used_by !== null) throw new Refusal(400, '邀请码已被使用');
    if (invitation.ends_at < Date.now()) throw new Refusal(400, '邀请码已过期');
  }
}
