import { AppLogger } from '../core/log.ts';
import { isUnanswered, TransportError, type ApiErrorKind } from './transfer.ts';

export interface TokenRefreshResult {
  readonly status:
    | 'succeeded'
    | 'credentialRejected'
    | 'accountKickedOff'
    | 'deviceContextChanged'
    | 'recoverableFailure'
    | 'noSession';
  readonly code?: number | undefined;
  readonly message?: string | undefined;
  readonly errorKind?: ApiErrorKind | undefined;
  /** After a recoverable failure, requests may still use the old token. */
  readonly accessTokenStillValid?: boolean;
}

/** Calls from the HTTP client up to the account layer. Set at start-up; each may be missing. */
interface SessionHooks {
  readonly ensureTokenFresh: () => Promise<TokenRefreshResult>;
  readonly refreshToken: () => Promise<TokenRefreshResult>;
  readonly onUnauthorized: () => void;
  readonly onKickedOff: () => void;
  readonly onDeviceContextChanged: () => void;
  readonly onAccountRestricted: () => void;
  readonly trace: (action: string, detail: string) => Promise<void>;
}

type OnceHook = 'onUnauthorized' | 'onKickedOff' | 'onDeviceContextChanged';

const state = {
  hooks: {} as Partial<SessionHooks>,
  token: undefined as string | undefined,
  /** Incremented when a session ends, so that its requests are never retried with the next session's token. */
  generation: 0,
  /** The session-ending hooks that have run. Each runs once until there is a new token. */
  fired: new Set<OnceHook>(),
};

export const session: Readonly<Omit<typeof state, 'fired'>> = state;

export function connectSession(hooks: Partial<SessionHooks>): void {
  state.hooks = hooks;
}

/** Uses this token for all further requests. */
export function applyAccessToken(token: string): void {
  state.token = token;
  if (token !== '') state.fired.clear();
}

/** Cancels the session's requests. Call it before applying another account's token. */
export function clearAccessToken(): void {
  state.token = undefined;
  state.generation += 1;
}

/** Runs a session-ending hook unless it has already run for this token. */
export function fireOnce(name: OnceHook): void {
  const hook = state.hooks[name];
  if (!hook || state.fired.has(name)) return;
  state.fired.add(name);
  hook();
}

/** Refreshes a token that is about to expire, so that no request has to be sent twice. */
export async function refreshAhead(): Promise<void> {
  const { ensureTokenFresh } = session.hooks;
  if (!session.token || !ensureTokenFresh) return;
  let result: TokenRefreshResult;
  try {
    result = await ensureTokenFresh();
  } catch (error) {
    AppLogger.warning(
      `[DioClient][_ProactiveTokenInterceptor] 预刷新异常，继续原请求由 401 兜底: ${String(error)}`,
    );
    return;
  }
  switch (result.status) {
    case 'succeeded':
    case 'noSession':
      return;
    case 'credentialRejected':
      fireOnce('onUnauthorized');
      break;
    case 'deviceContextChanged':
      fireOnce('onDeviceContextChanged');
      break;
    case 'recoverableFailure':
      if (result.accessTokenStillValid) return;
      break;
    case 'accountKickedOff':
      break;
  }
  throw refreshError(result);
}

/** Refreshes the token when the app returns to the foreground, before the first request needs it. */
export async function refreshAfterResume(): Promise<void> {
  // The next request will fail the same way and report it.
  await refreshAhead().catch(() => undefined);
}

let refreshing: Promise<TokenRefreshResult> | undefined;

/** Rejected requests share one refresh. Throws if it brings no token. */
export async function refreshAfterRefusal(path: string, refusal: unknown): Promise<void> {
  const { refreshToken } = session.hooks;
  if (!refreshToken) throw refusal;
  refreshing ??= startRefresh(refreshToken, path).finally(() => (refreshing = undefined));
  let result: TokenRefreshResult;
  try {
    result = await refreshing;
  } catch {
    throw refusal;
  }
  if (result.status === 'succeeded') return;
  throw result.status === 'recoverableFailure' ? refreshError(result) : refusal;
}

async function startRefresh(
  refreshToken: SessionHooks['refreshToken'],
  path: string,
): Promise<TokenRefreshResult> {
  const { trace } = session.hooks;
  await trace?.('AUTH_401_RETRY_START', `请求路径: ${path}`);
  try {
    const result = await refreshToken();
    const { status, errorKind = 'null', code = 'null' } = result;
    if (status === 'succeeded') {
      await trace?.('AUTH_401_RETRY_SUCCESS', 'Token刷新成功，重试原请求');
      return result;
    }
    await trace?.(
      `AUTH_401_RETRY_FAILED_${status === 'recoverableFailure' ? 'RECOVERABLE' : 'REFUSED'}`,
      `Token刷新未成功，状态: ${status}, failureType=${errorKind}, code=${code}`,
    );
    if (status === 'credentialRejected' || status === 'noSession') fireOnce('onUnauthorized');
    if (status === 'deviceContextChanged') fireOnce('onDeviceContextChanged');
    return result;
  } catch (error) {
    await trace?.(
      'AUTH_401_RETRY_FAILED_EXCEPTION',
      `异常: ${String(error)}, 是否为网络错误: ${isUnanswered(error)}`,
    );
    throw error;
  }
}

/** Gives a request the refresh's kind of failure, so that the user sees the matching message. */
function refreshError({ errorKind, message = 'Token刷新暂时失败' }: TokenRefreshResult): TransportError {
  switch (errorKind) {
    case 'connectionTimeout':
    case 'sendTimeout':
    case 'receiveTimeout':
    case 'cancelled':
      return new TransportError(errorKind, message);
    case 'connection':
      return new TransportError('connectionError', message);
    default:
      return new TransportError('other', message);
  }
}
