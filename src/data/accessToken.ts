import { AppLogger } from '../core/log.ts';
import type { ApiErrorKind } from './repository.ts';
import { TransportError } from './transfer.ts';

/** What came of a refresh of the access token. */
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
  /** After a recoverable failure: requests may still go out with the old token. */
  readonly accessTokenStillValid?: boolean;
}

/** How the client reaches the account, which lies above it. Set at start-up; each may be missing. */
export interface SessionHooks {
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
  /** Goes up whenever a session ends, so that its requests are never repeated with the next one's token. */
  generation: 0,
  /** The ways out of a session: each is taken once, until a new token is there. */
  fired: new Set<OnceHook>(),
};

/** The session that requests belong to. */
export const session: Readonly<Omit<typeof state, 'fired'>> = state;

export function connectSession(hooks: Partial<SessionHooks>): void {
  state.hooks = hooks;
}

/** Sends the token with all requests from now on: after a login, a refresh, or a restored session. */
export function applyAccessToken(token: string): void {
  state.token = token;
  if (token !== '') state.fired.clear();
}

/** Ends the session for this client. Called before the next account's token is applied. */
export function clearAccessToken(): void {
  state.token = undefined;
  state.generation += 1;
}

/** Runs one of the ways out of a session, unless it has run already. */
export function fireOnce(name: OnceHook): void {
  const hook = state.hooks[name];
  if (!hook || state.fired.has(name)) return;
  state.fired.add(name);
  hook();
}

/** Gets a new token before the old one ends, so that no request has to be sent twice. */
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

/** Renews the token when the app comes back to the front, before the first request needs it. */
export async function refreshAfterResume(): Promise<void> {
  // What goes wrong now goes wrong again with the next request, which tells of it.
  await refreshAhead().catch(() => undefined);
}

let refreshing: Promise<TokenRefreshResult> | undefined;

/** One refresh for all requests that were refused; throws where it brings no token. */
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
      `异常: ${String(error)}, 是否为网络错误: ${isNetworkError(error)}`,
    );
    throw error;
  }
}

/** Fails a request in the way in which the refresh has failed, so that the user reads the matching text. */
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

function isNetworkError(error: unknown): boolean {
  const kinds = ['connectionTimeout', 'sendTimeout', 'receiveTimeout', 'connectionError'];
  return error instanceof TransportError && kinds.includes(error.kind);
}
