import type { Context } from 'hono';
import { badRequest } from '../reply.ts';
import { deviceOf, digest, makeToken } from '../sessions.ts';
import type { Store } from '../store.ts';
import { minute } from '../times.ts';
import type { Attempts } from './attempts.ts';
import type { Identity, IdentityKind } from './identities.ts';
import { isTestInvitation } from './testAccess.ts';

const registrationLifetime = 30 * minute;
/** Once the account exists, the token signs in to it, so this is just long enough to repeat a request. */
const retryLifetime = 2 * minute;

/** Somebody who has proved their identity, but has no account yet. */
export interface Registration {
  readonly token: string;
  readonly kind: IdentityKind;
  readonly key: string;
  readonly name: string;
  /** Bound during the registration with a social account. */
  readonly mobile: string | null;
  readonly invitation: string;
  /** The account, once it has been created. */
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
      Date.now() + registrationLifetime,
    );
    return token;
  }

  /** The token is valid on its own device only. */
  find(context: Context, token: string): Registration {
    const registration = this.#store.get<Registration>(
      'select * from registrations where token = ? and device_id = ? and ends_at > ?',
      digest(token),
      deviceOf(context).id,
      Date.now(),
    );
    if (!registration) throw badRequest('注册验证已失效，请重新登录');
    return registration;
  }

  /** An invitation is optional, but an invalid one is refused. */
  useInvitation(context: Context, { token, user_id: userId }: Registration, code: string): void {
    // If this repeats a request whose answer was lost, the invitation has been used already.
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
      Date.now() + retryLifetime,
      token,
    );
  }

  #checkInvitation(code: string): void {
    if (code === '' || isTestInvitation(code)) return;
    const invitation = this.#store.get<{ readonly ends_at: number; readonly used_by: number | null }>(
      'select * from invitations where code = ?',
      code,
    );
    if (!invitation) throw badRequest('邀请码无效，请检查后重试');
    if (invitation.used_by !== null) throw badRequest('邀请码已被使用');
    if (invitation.ends_at < Date.now()) throw badRequest('邀请码已过期');
  }
}
