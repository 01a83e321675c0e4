import { parseDateTime } from '../../core/format.ts';
import { AppLogger } from '../../core/log.ts';
import { secureStorage, preferences } from '../../core/storage.ts';
import { parseUser, type UserEntity } from '../../data/user.ts';

/** The signed-in user and their tokens. */
export interface TokenSession {
  readonly accessToken: string;
  readonly refreshToken: string;
  readonly accessExpiresAtUtc: Date | undefined;
  readonly refreshExpiresAtUtc: Date | undefined;
  /** Missing only if the stored record can't be read. */
  readonly user: UserEntity | undefined;
}

const names = {
  accessToken: 'zenva_access_token',
  refreshToken: 'zenva_refresh_token',
  accessExpiresAt: 'zenva_access_expires_at_utc',
  refreshExpiresAt: 'zenva_refresh_expires_at_utc',
  user: 'zenva_user_data',
} as const;

/** Older versions stored the same entries without a suffix. */
const suffix = '_v2';
const signedOutKey = 'is_signed_out';
const formerEntries = Object.fromEntries(Object.values(names).map((name) => [name, undefined]));

/**
 * The session in secure storage, shared by all tabs. Only the holder of the session lock may write it
 * (`AuthController`). It is always read and written as a whole, so that tokens of different sessions never mix.
 */
export const TokenStorage = {
  /**
   * Saves guests from waiting for secure storage at start-up. Can be wrong after a crash, since browsers write
   * preferences to disk seconds late. Secure storage has the final say.
   */
  isProbablyEmpty: (): boolean => preferences.getBool(signedOutKey),

  async readSession(): Promise<TokenSession | undefined> {
    const all = Object.values(names);
    const stored = await secureStorage.readAll([...all, ...all.map((name) => name + suffix)]);
    const session = sessionIn(stored, suffix);
    if (session) preferences.remove(signedOutKey);
    const former = session ? undefined : sessionIn(stored, '');
    if (former) {
      await TokenStorage.saveSession(former).then(
        () => AppLogger.info('[TokenStorage][readTokenSession] 已将历史凭证迁移为仅限本机的安全存储'),
        (error: unknown) =>
          AppLogger.error('[TokenStorage][readTokenSession] 历史凭证安全迁移失败，继续使用原凭证', error),
      );
    }
    return session ?? former;
  },

  async saveSession(session: TokenSession): Promise<void> {
    preferences.remove(signedOutKey);
    await secureStorage.write({
      ...formerEntries,
      [names.accessToken + suffix]: session.accessToken,
      [names.refreshToken + suffix]: session.refreshToken,
      [names.accessExpiresAt + suffix]: session.accessExpiresAtUtc?.toISOString(),
      [names.refreshExpiresAt + suffix]: session.refreshExpiresAtUtc?.toISOString(),
      [names.user + suffix]: session.user && JSON.stringify(session.user),
    });
  },

  async clear(): Promise<void> {
    const entries = Object.values(names).map((name) => [name + suffix, undefined]);
    await secureStorage.write({ ...formerEntries, ...Object.fromEntries(entries) });
    preferences.set(signedOutKey, true);
  },
};

function sessionIn(stored: Readonly<Record<string, string>>, end: string): TokenSession | undefined {
  const accessToken = stored[names.accessToken + end];
  const refreshToken = stored[names.refreshToken + end];
  if (!accessToken || !refreshToken) return undefined;
  return {
    accessToken,
    refreshToken,
    accessExpiresAtUtc: parseDateTime(stored[names.accessExpiresAt + end]),
    refreshExpiresAtUtc: parseDateTime(stored[names.refreshExpiresAt + end]),
    user: decodeUser(stored[names.user + end]),
  };
}

function decodeUser(text: string | undefined): UserEntity | undefined {
  if (!text) return undefined;
  try {
    return parseUser(JSON.parse(text));
  } catch (error) {
    // Don't log the message: it quotes the record.
    AppLogger.warning(`[TokenStorage][_decodeUser] 本地用户信息解析失败: ${(error as Error).name}`);
    return undefined;
  }
}
