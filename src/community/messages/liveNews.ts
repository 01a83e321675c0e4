import { authControllerProvider, isLoggedIn } from '../../account/session/authController.ts';
import { AppLogger } from '../../core/log.ts';
import { container } from '../../core/state.ts';
import { isOffline, networkControllerProvider } from '../../data/network.ts';
import { apiBaseUrl } from '../../data/server.ts';

/** The service closes with it where it doesn't know the token any more. */
const tokenRefused = 4001;

/** Between attempts to connect, in seconds; the last one counts from then on. */
const pauses = [1, 2, 4, 8, 16, 30];

/** Whether somebody is there to whom news could be told. */
function isWanted(): boolean {
  const isThere =
    document.visibilityState === 'visible' && !isOffline(container.read(networkControllerProvider));
  return isThere && isLoggedIn();
}

/**
 * Has the service tell at once when there is something new for the signed-in person, for as long as they look at the
 * app. Calls also whenever a connection stands again, since something may have come meanwhile.
 */
export function followNews(onNews: () => void): () => void {
  const stop = new AbortController();
  const { signal } = stop;
  let socket: WebSocket | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let failures = 0;

  const connect = async () => {
    timer = undefined;
    if (socket || !isWanted()) return;
    const auth = container.controller(authControllerProvider);
    const { status } = await auth.ensureAccessTokenFresh();
    const token = auth.state.value?.accessToken;
    if (signal.aborted || socket || !isWanted() || !token) return;
    if (status !== 'succeeded') {
      retry();
      return;
    }
    const opened = new WebSocket(`${apiBaseUrl().replace(/^http/, 'ws')}/api/v1/push/ws`, ['bearer', token]);
    socket = opened;
    opened.onopen = () => {
      failures = 0;
      onNews();
    };
    opened.onmessage = onNews;
    opened.onclose = async ({ code }) => {
      // One that was closed here has no successor to wait for.
      if (socket !== opened) return;
      socket = undefined;
      AppLogger.info(`[前台推送连接][followNews] 连接结束，关闭码=${code}`);
      if (code === tokenRefused && failures === 0) await auth.refreshTokenDeduped();
      retry();
    };
  };
  const retry = () => {
    if (signal.aborted) return;
    clearTimeout(timer);
    timer = setTimeout(() => void connect(), pauses[Math.min(failures, pauses.length - 1)]! * 1000);
    failures += 1;
  };
  const follow = () => {
    clearTimeout(timer);
    if (isWanted()) {
      failures = 0;
      void connect();
      return;
    }
    const closing = socket;
    socket = undefined;
    closing?.close();
  };

  document.addEventListener('visibilitychange', follow, { signal });
  const stopNetwork = container.listen(networkControllerProvider, follow);
  follow();
  return () => {
    stop.abort();
    stopNetwork();
    clearTimeout(timer);
    socket?.close();
    socket = undefined;
  };
}
