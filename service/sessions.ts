import { createHash, randomBytes } from 'node:crypto';
import type { Context } from 'hono';
import { badRequest, Refusal } from './reply.ts';
import type { Store, Value } from './store.ts';
import { day, hour } from './times.ts';

/** The app renews both tokens when the access token has 2 minutes left, or the refresh token 4 days. */
export const lifetime = { access: 2 * hour, refresh: 30 * day };

export interface Tokens {
  readonly accessToken: string;
  readonly refreshToken: string;
  readonly accessExpiresAt: string;
  readonly refreshExpiresAt: string;
}

export interface Session {
  readonly id: number;
  readonly user_id: number;
  readonly device_id: string;
  readonly access_ends: number;
  readonly refresh_ends: number;
  readonly former_refresh: string | null;
  readonly is_replaced: 0 | 1;
}

// The app renews its tokens at 401001, and signs out at the other codes.
const missing = () => new Refusal(401_000, '请先登录');
const expired = () => new Refusal(401_001, '登录已过期，请重新登录');
const unknown = () => new Refusal(401_010, '登录已过期，请重新登录');
const replaced = () => new Refusal(401_011, '账号已在其他设备登录');
const moved = () => new Refusal(401_012, '设备环境发生变化，请重新登录');

/** A user has one session for each kind of device. Tokens are stored as digests. */
export class Sessions {
  readonly #store: Store;

  constructor(store: Store) {
    this.#store = store;
    store.migrate('sessions');
  }

  open({ id, kind }: Device, userId: number): Tokens {
    return this.#store.transaction(() => {
      this.#store.run('delete from sessions where refresh_ends < ?', Date.now());
      this.#store.run('delete from sessions where user_id = ? and device_id = ?', userId, id);
      // The row stays, so that the other device is told why it was signed out.
      this.#store.run(
        'update sessions set is_replaced = 1 where user_id = ? and device_kind = ?',
        userId,
        kind,
      );
      const session = this.#store.run(
        'insert into sessions (user_id, device_id, device_kind) values (?, ?, ?)',
        userId,
        id,
        kind,
      );
      return this.#issue(session.id, null);
    });
  }

  /** Replaces both tokens. */
  renew(context: Context, refreshToken: string): { readonly userId: number; readonly tokens: Tokens } {
    const given = digest(refreshToken);
    const session = this.#find(
      '(refresh = ?1 or former_refresh = ?1) and refresh_ends > ?2',
      given,
      Date.now(),
    );
    if (!session) throw unknown();
    checkDevice(context, session);
    return { userId: session.user_id, tokens: this.#issue(session.id, given) };
  }

  /** Ends the session of a refresh token, even if the token is just being replaced. */
  end(refreshToken: string): void {
    this.#store.run('delete from sessions where refresh = ?1 or former_refresh = ?1', digest(refreshToken));
  }

  /** Signs out every device but the sender's. */
  endOthers(context: Context, userId: number): void {
    this.#store.run(
      'delete from sessions where user_id = ? and device_id <> ?',
      userId,
      deviceOf(context).id,
    );
  }

  endAll(userId: number): void {
    this.#store.run('delete from sessions where user_id = ?', userId);
  }

  /** The sender of a request. Refuses guests. */
  userId(context: Context): number {
    const userId = this.viewerId(context);
    if (userId === undefined) throw missing();
    return userId;
  }

  /** The sender of a request, or undefined for a guest. An expired token is refused, not taken for a guest. */
  viewerId(context: Context): number | undefined {
    const token = /^Bearer (.+)$/.exec(context.req.header('Authorization') ?? '')?.[1];
    if (token === undefined) return undefined;
    const session = this.byAccessToken(token);
    checkDevice(context, session);
    return session.user_id;
  }

  byAccessToken(token: string): Session {
    const session = this.#find('access = ?', digest(token));
    if (!session || session.access_ends < Date.now()) throw expired();
    if (session.former_refresh !== null) {
      this.#store.run('update sessions set former_refresh = null where id = ?', session.id);
    }
    return session;
  }

  /** For connections that outlive the request that opened them. */
  isLive(sessionId: number): boolean {
    return (
      this.#store.get('select 1 from sessions where id = ? and is_replaced = 0', sessionId) !== undefined
    );
  }

  #find(condition: string, ...values: readonly Value[]): Session | undefined {
    const session = this.#store.get<Session>(`select * from sessions where ${condition}`, ...values);
    if (session?.is_replaced) throw replaced();
    return session;
  }

  /**
   * The old refresh token stays valid until one of the new tokens is used. Otherwise a lost answer would sign the user
   * out.
   */
  #issue(sessionId: number, formerRefresh: string | null): Tokens {
    const [accessToken, refreshToken] = [makeToken(), makeToken()];
    const [accessEnds, refreshEnds] = [Date.now() + lifetime.access, Date.now() + lifetime.refresh];
    this.#store.run(
      `update sessions set access = ?, access_ends = ?, refresh = ?, refresh_ends = ?, former_refresh = ?
       where id = ?`,
      digest(accessToken),
      accessEnds,
      digest(refreshToken),
      refreshEnds,
      formerRefresh,
      sessionId,
    );
    return {
      accessToken,
      refreshToken,
      accessExpiresAt: new Date(accessEnds).toISOString(),
      refreshExpiresAt: new Date(refreshEnds).toISOString(),
    };
  }
}

function checkDevice(context: Context, session: Session): void {
  if (session.device_id !== deviceOf(context).id) throw moved();
}

/** An installation of the app. */
export interface Device {
  readonly id: string;
  readonly kind: 'phone' | 'tablet';
}

/** The device that has sent the request. */
export function deviceOf(context: Context): Device {
  const id = context.req.header('X-Device-Id') ?? '';
  if (!/^[\w-]{8,64}$/.test(id)) throw badRequest('缺少设备标识');
  return { id, kind: context.req.header('X-Client-Platform') === 'android-pad' ? 'tablet' : 'phone' };
}

export const makeToken = () => randomBytes(32).toString('base64url');
/** Tables store this instead of a token, so that reading them gives no access. */
export const digest = (token: string) => createHash('sha256').update(token).digest('base64url');
