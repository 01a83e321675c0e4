import { AppLogger } from '../../core/log.ts';
import { goToLocation } from '../../core/navigation.ts';
import { container } from '../../core/state.ts';
import { connectSession, refreshAfterResume } from '../../data/accessToken.ts';
import { hasServerChanged } from '../../data/server.ts';
import { showOverlayToast } from '../../ui/notices.tsx';
import { refuseIfRestricted } from '../guards.ts';
import { authControllerProvider, currentUserIdProvider, isLoggedIn } from './authController.ts';
import { recordAuthTrace } from './authTrace.ts';
import { otherTabs } from './storedSession.ts';
import { TokenStorage } from './tokenStorage.ts';
import { prepareForLogout } from './userScope.ts';

let ending: Promise<void> | undefined;

/** True from the first save until the user is signed out. */
export const isSessionEnding = () => ending !== undefined;

/**
 * Every session ends here: saves open drawings, signs out, then opens the location. "logout" also ends the session at
 * the service; "clear" is for accounts that the service has locked. Never throws. Concurrent callers share one run.
 */
export function endSession(way: 'logout' | 'clear', location?: string): Promise<void> {
  return share(way, location);
}

/** "lost" means that the tokens are no longer valid, or that another tab has signed out, and perhaps in again. */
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
    // Don't make the user wait for the service.
    if (location !== undefined) goToLocation(location);
    await ended;
    return;
  }
  await auth.clearLocalSession(lostToken);
  if (way === 'lost') await tryTo(() => auth.adoptStoredSession());
  // Pages and dialogs of one account must not stay open for another.
  const isBack = isLoggedIn() && container.read(currentUserIdProvider) === owner;
  if (location !== undefined && !isBack) goToLocation(location);
}

/** Called when the service has ended the session. Tells the user why, but only once. */
function forceLogout(action: string, detail: string, message: string): void {
  if (ending || !isLoggedIn()) return;
  void recordAuthTrace(action, detail);
  void share('lost', '/').then(() => {
    // Show this last, or the failed screen's own message would replace it.
    if (!isLoggedIn()) showOverlayToast(message);
  });
}

/** Syncs with the stored session after another tab has signed in or out, refreshed the tokens, or switched servers. */
async function followStoredSession(): Promise<void> {
  const { user } = await container.ready(authControllerProvider);
  const stored = await TokenStorage.readSession();
  if (user && (stored?.user?.id !== user.id || hasServerChanged())) await share('lost', '/');
  else await container.controller(authControllerProvider).adoptStoredSession();
}

/** In the background, a page may have missed changes by other tabs, and its tokens may have expired. */
async function resume(): Promise<void> {
  await followStoredSession();
  await refreshAfterResume();
}

/** Connects the session to the HTTP client and to the other tabs. Called once at start-up. */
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
    onAccountRestricted: () => void auth().refreshUserDeduped().then(refuseIfRestricted),
    trace: recordAuthTrace,
  });
  otherTabs.addEventListener('message', () => void tryTo(followStoredSession));
  document.addEventListener('visibilitychange', () => {
    if (document.visibilityState === 'visible') void tryTo(resume);
  });
}

/** Called after the first page has opened. The app may have started as a guest by mistake; see `isProbablyEmpty`. */
export const checkSessionAfterStart = (): Promise<void> => tryTo(followStoredSession);

async function tryTo(action: () => Promise<void>): Promise<void> {
  try {
    await action();
  } catch (error) {
    AppLogger.warning(`[认证链路][connectAccount] 会话同步异常，保留当前会话: ${String(error)}`);
  }
}
