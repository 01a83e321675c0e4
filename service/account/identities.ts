import { badRequest } from '../reply.ts';
import type { Store } from '../store.ts';

export const socialKinds = ['WECHAT', 'QQ', 'DOUYIN', 'APPLE'] as const;
export const identityKinds = ['MOBILE', ...socialKinds] as const;

export type SocialKind = (typeof socialKinds)[number];
export type IdentityKind = (typeof identityKinds)[number];

/** One way to sign in. */
export interface Identity {
  readonly kind: IdentityKind;
  /** The phone number, or the person's id at the social network. */
  readonly key: string;
  readonly name: string;
}

interface IdentityRow extends Identity {
  readonly user_id: number;
  /** Set if it has replaced another one of its kind. */
  readonly changed_at: number | null;
}

/** The ways to sign in. An account has at most one of each kind, and each belongs to one account. */
export class Identities {
  readonly #store: Store;

  constructor(store: Store) {
    this.#store = store;
    store.migrate('identities');
  }

  holderOf(kind: IdentityKind, key: string): IdentityRow | undefined {
    return this.#store.get('select * from identities where kind = ? and key = ?', kind, key);
  }

  of(userId: number): readonly IdentityRow[] {
    return this.#store.all('select * from identities where user_id = ?', userId);
  }

  find(userId: number, kind: IdentityKind): IdentityRow | undefined {
    return this.of(userId).find((identity) => identity.kind === kind);
  }

  /** Refuses accounts without a phone number. */
  mobileOf(userId: number): IdentityRow {
    const mobile = this.find(userId, 'MOBILE');
    if (!mobile) throw badRequest('当前账号未绑定手机号');
    return mobile;
  }

  /** Takes the identity from any other account, and replaces the one of its kind that this account had. */
  bind(userId: number, { kind, key, name }: Identity): void {
    this.#store.transaction(() => {
      this.#store.run('delete from identities where kind = ? and key = ?', kind, key);
      const isChange = this.unbind(userId, kind);
      this.#store.run(
        'insert into identities (kind, key, name, user_id, changed_at) values (?, ?, ?, ?, ?)',
        kind,
        key,
        name,
        userId,
        isChange ? Date.now() : null,
      );
    });
  }

  unbind(userId: number, kind: IdentityKind): boolean {
    return this.#store.run('delete from identities where user_id = ? and kind = ?', userId, kind).changes > 0;
  }
}
