import { parseDateTime } from '../../core/format.ts';
import { AppLogger } from '../../core/log.ts';
import type { TokenRefreshResult } from '../../data/accessToken.ts';
import type { ApiFailure } from '../../data/repository.ts';
import { hasServerChanged } from '../../data/server.ts';
import type { UserEntity } from '../../data/user.ts';
import { AuthRepository, type LoginResponse } from '../authRepository.ts';
import { recordAuthTrace } from './authTrace.ts';
import { TokenStorage, type TokenSession } from './tokenStorage.ts';

/* The session as the device keeps it, for all tabs together. What one tab makes of it is in `authController.ts`. */

/** Says to the other tabs that the stored session has changed. */
export const otherTabs = new BroadcastChannel('zenvo.session');

/**
 * All tabs live in one session: only the holder of this lock may change it, or exchange its refresh token, which
 * counts once.
 */
export function exclusively<T>(action: () => Promise<T>): Promise<T> {
  return navigator.locks.request('zenvo.session', action);
}

export interface Renewal extends TokenRefreshResult {
  /** Exactly where it has succeeded. */
  readonly session?: TokenSession;
}

/** New tokens in place of the known ones: those that another tab has got meanwhile, else from the service. */
export async function renew(knownToken: string): Promise<Renewal> {
  try {
    return await exclusively(async () => {
      const stored = await TokenStorage.readSession();
      // Tokens that another tab has got from another server are no business of this one.
      if (!stored || hasServerChanged()) {
        void recordAuthTrace('DO_REFRESH_TOKEN_SKIP_EMPTY', '无有效Refresh Token，跳过刷新');
        return { status: 'noSession' };
      }
      if (stored.accessToken !== knownToken && !isDue(stored))
        return { status: 'succeeded', session: stored };
      return renewAtService(stored);
    });
  } catch (error) {
    AppLogger.warning(`[AuthController][_doRefreshToken] Token 刷新失败: ${String(error)}`);
    void recordAuthTrace('DO_REFRESH_TOKEN_API_EXCEPTION', `异常: ${String(error)}`);
    return { status: 'recoverableFailure', errorKind: 'unknown' };
  }
}

async function renewAtService(stored: TokenSession): Promise<Renewal> {
  AppLogger.info('[AuthController][_doRefreshToken] 开始请求刷新接口');
  void recordAuthTrace('DO_REFRESH_TOKEN_API_START', '请求刷新接口/api/v1/auth/refresh');
  const result = await AuthRepository.refresh(stored.refreshToken);
  if (!result.success) {
    const words = `code=${result.code} msg=${result.message}`;
    AppLogger.warning(`[AuthController][_doRefreshToken] 刷新接口无有效 data ${words}`);
    void recordAuthTrace('DO_REFRESH_TOKEN_API_NO_DATA', `刷新接口无有效data ${words}`);
    return refreshFailure(result);
  }
  const session = sessionOf(result.data, stored.user);
  if (!session.accessToken || !session.refreshToken) {
    AppLogger.warning('[AuthController][_doRefreshToken] 刷新响应缺少必要令牌，保留原会话');
    void recordAuthTrace(
      'DO_REFRESH_TOKEN_INVALID_RESPONSE',
      '刷新响应缺少Access或Refresh Token，保留原会话',
    );
    return { status: 'recoverableFailure', message: '刷新响应缺少必要令牌', errorKind: 'parsing' };
  }
  // Where this fails, the old tokens must do for one more renewal, so the new ones are not used.
  await TokenStorage.saveSession(session);
  otherTabs.postMessage('tokens');
  AppLogger.info('[AuthController][_doRefreshToken] Token 刷新成功');
  void recordAuthTrace('DO_REFRESH_TOKEN_API_SUCCESS', `Token刷新成功。${expiryText(session)}`);
  return { status: 'succeeded', session };
}

function refreshFailure({ code, message, errorKind }: ApiFailure): TokenRefreshResult {
  switch (code) {
    case 401:
    case 401_000:
    case 401_010:
      return { status: 'credentialRejected', code, message };
    case 401_011:
      return { status: 'accountKickedOff', code, message };
    case 401_012:
      return { status: 'deviceContextChanged', code, message };
    default:
      return { status: 'recoverableFailure', code, message, errorKind };
  }
}

/**
 * Deletes the stored session of this account, and answers it: another tab may have renewed its tokens. With a token,
 * only the session that has it.
 */
export async function forget(
  userId: number | undefined,
  expectedToken?: string,
): Promise<TokenSession | undefined> {
  try {
    const stored = await TokenStorage.readSession();
    if (!stored || (stored.user && stored.user.id !== userId)) return undefined;
    if (expectedToken !== undefined && expectedToken !== stored.accessToken) return undefined;
    await TokenStorage.clear();
    otherTabs.postMessage('logout');
    return stored;
  } catch (error) {
    AppLogger.error('[AuthController][_clearLocalAuthState] 安全存储凭证清理异常', error);
    return undefined;
  }
}

export function sessionOf(response: LoginResponse, knownUser?: UserEntity): TokenSession {
  const { accessToken, refreshToken, accessExpiresAt, refreshExpiresAt, user } = response;
  return {
    accessToken,
    refreshToken,
    accessExpiresAtUtc: endOfNew(accessExpiresAt),
    refreshExpiresAtUtc: endOfNew(refreshExpiresAt),
    user: user.id === 0 ? knownUser : user,
  };
}

/**
 * A token that has just come isn't over: where it looks so, this device's clock is wrong. Then the service alone tells
 * when it ends.
 */
function endOfNew(expiresAt: string | null): Date | undefined {
  const time = parseDateTime(expiresAt);
  return isOver(time) ? undefined : time;
}

type Expiries = Pick<TokenSession, 'accessExpiresAtUtc' | 'refreshExpiresAtUtc'>;

/** Tokens are renewed while they still count: 2 minutes before the first ends, 4 days before the second. */
export function isDue({ accessExpiresAtUtc, refreshExpiresAtUtc }: Expiries): boolean {
  const isNear = (time: Date | undefined, margin: number) =>
    time !== undefined && time.getTime() - Date.now() < margin;
  return isNear(accessExpiresAtUtc, 121_000) || isNear(refreshExpiresAtUtc, 4 * 24 * 3_600_000);
}

export function isOver(time: Date | undefined): boolean {
  return time !== undefined && time.getTime() <= Date.now();
}

export const timeText = (time: Date | undefined) => time?.toISOString() ?? '未知';

export const expiryText = ({ accessExpiresAtUtc, refreshExpiresAtUtc }: Expiries) =>
  `Access过期Utc: ${timeText(accessExpiresAtUtc)}, Refresh过期Utc: ${timeText(refreshExpiresAtUtc)}`;
