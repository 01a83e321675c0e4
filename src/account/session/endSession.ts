import { AppLogger } from '../../core/log.ts';
import { goToLocation } from '../../core/navigation.ts';
import { container } from '../../core/state.ts';
import { connectSession, refreshAfterResume } from '../../data/accessToken.ts';
import { hasServerChanged } from '../../data/server.ts';
import { showOverlayToast } from '../../ui/notices.tsx';
import { guardRestrictedAccount } from '../guards.ts';
import { authControllerProvider, currentUserIdProvider, isLoggedIn } from './authController.ts';
import { recordAuthTrace } from './authTrace.ts';
import { otherTabs } from './storedSession.ts';
import { TokenStorage } from './tokenStorage.ts';
import { prepareForLogout } from './userScope.ts';

let ending: Promise<void> | undefined;

/** From the first thing that is saved until the account has been left. */
export const isSessionEnding = () => ending !== undefined;

/**
 * The one way out of a session, whatever the reason: open drawings are saved, then the account is left, then the
 * location opens. "logout" tells the service too; "clear" is for an account that the service has locked. It never
 * fails, and callers at the same time share it.
 */
export function endSession(way: 'logout' | 'clear', location?: string): Promise<void> {
  return share(way, location);
}

/** "lost": the tokens no longer count, or another tab has left the session. That tab may be in a new one already. */
function share(way: 'logout' | 'clear' | 'lost', location?: string): Promise<void> {
  ending ??= end(way, location).finally(() => (ending = undefined));
  return ending;
}

async function end(way: 'logout' | 'clear' | 'lost', location: string | undefined): Promise<void> {
  const auth = container.controller(authControllerProvider);
  const owner = container.read(currentUserIdProvider);
  const lostToken = way === 'lost' ? auth.state.value?.accessToken : undefined;
  await prepareForLogout();
  if (way === 'logout') {
    const ended = auth.logoutOnce();
    // Nobody has to watch how long the service takes.
    if (location !== undefined) goToLocation(location);
    await ended;
    return;
  }
  await auth.clearLocalSession(lostToken);
  if (way === 'lost') await tryTo(() => auth.adoptStoredSession());
  // No page or dialog of one account stays open for another.
  const isBack = isLoggedIn() && container.read(currentUserIdProvider) === owner;
  if (location !== undefined && !isBack) goToLocation(location);
}

/** The service has ended the session: says why, once. */
function forceLogout(action: string, detail: string, message: string): void {
  if (ending || !isLoggedIn()) return;
  void recordAuthTrace(action, detail);
  void share('lost', '/').then(() => {
    // Not earlier: the screen whose request was refused has a word of its own, which would take this one's place.
    if (!isLoggedIn()) showOverlayToast(message);
  });
}

/** Follows what is stored: another tab has signed in or out, renewed the tokens, or gone to another server. */
async function followStoredSession(): Promise<void> {
  const { user } = await container.ready(authControllerProvider);
  const stored = await TokenStorage.readSession();
  if (user && (stored?.user?.id !== user.id || hasServerChanged())) await share('lost', '/');
  else await container.controller(authControllerProvider).adoptStoredSession();
}

/** A page that lay in the background may have missed what other tabs did, and the end of its tokens. */
async function resume(): Promise<void> {
  await followStoredSession();
  await refreshAfterResume();
}

/** Ties the session to the HTTP client, which lies below it, and to the other tabs. Called once at start-up. */
export function connectAccount(): void {
  const auth = () => container.controller(authControllerProvider);
  connectSession({
    ensureTokenFresh: () => auth().ensureAccessTokenFresh(),
    refreshToken: () => auth().refreshTokenDeduped(),
    onUnauthorized: () =>
      forceLogout('ON_UNAUTHORIZED_CALLBACK', '401未授权回调，提示登录已过期', '登录已过期，请重新登录'),
    onKickedOff: () =>
      forceLogout('ON_KICKED_OFF_CALLBACK', '401011挤下线回调，提示已在其他设备登录', '账号已在其他设备登录'),
    onDeviceContextChanged: () =>
      forceLogout(
        'ON_DEVICE_CONTEXT_CHANGED_CALLBACK',
        '401012客户端实例环境发生变化，要求重新登录验证',
        '设备环境发生变化，请重新登录',
      ),
    onAccountRestricted: () => void auth().refreshUserDeduped().then(guardRestrictedAccount),
    trace: recordAuthTrace,
  });
  otherTabs.addEventListener('message', () => void tryTo(followStoredSession));
  document.addEventListener('visibilitychange', () => {
    if (document.visibilityState === 'visible') void tryTo(resume);
  });
}

/** Once the first page is there: whoever has started as a guest may be signed in after all. */
export const checkSessionAfterStart = (): Promise<void> => tryTo(followStoredSession);

async function tryTo(action: () => Promise<void>): Promise<void> {
  try {
    await action();
  } catch (error) {
    AppLogger.warning(`[认证链路][connectAccount] 会话同步异常，保留当前会话: ${String(error)}`);
  }
}
