import { Refusal } from '../reply.ts';
import type { Store } from '../store.ts';

export const socialKinds = ['WECHAT', 'QQ', 'DOUYIN', 'APPLE'] as const;
export const identityKinds = ['MOBILE', ...socialKinds] as const;

export type SocialKind = (typeof socialKinds)[number];
export type IdentityKind = (typeof identityKinds)[number];

/** One way to sign in. */
export interface Identity {
  readonly kind: IdentityKind;
  /** The phone number, or the provider's id of the person. */
  readonly key: string;
  readonly name: string;
}

interface IdentityRow extends Identity {
  readonly user_id: number;
  /** When it took the place of another one. */
  readonly changed_at: number | null;
}

/** The ways to sign in to each account: at most one of a kind, and each leads to one account. */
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

  /** For what only an account with a phone number can do. */
  mobileOf(userId: number): IdentityRow {
    const mobile = this.find(userId, 'MOBILE');
    if (!mobile) throw new Refusal(400, '当前账号未绑定手机号');
    return mobile;
  }

  /** Takes the identity from whoever has it, and the place of the one that the account has had. */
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
