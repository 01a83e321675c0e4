import { useEffect, useState, type ComponentType, type ReactNode } from 'react';
import { AppLogger } from '../core/log.ts';
import { container } from '../core/state.ts';
import { networkControllerProvider } from '../data/network.ts';
import { AppPageFrame } from './PageFrame.tsx';
import { LoadingView, NetworkErrorView } from './PagedList.tsx';
import styles from './onDemand.module.css';

const mostOnlineFailures = 2;

const versionCheckTimeoutMs = 5000;
const reloadIntervalMs = 10 * 60_000;
const restartKey = 'zenvo.started_anew_at';

/** The app's entry script. Undefined for other pages, for example the login page of a hotel's Wi-Fi. */
const entryScriptOf = (page: Document) =>
  page.querySelector('script[type="module"][src^="/"]:not([async])')?.getAttribute('src');

/** Whether the service now has another version of the app, so that this one can't load its code any more. */
async function isOutdated(): Promise<boolean> {
  try {
    const reply = await fetch(location.pathname, {
      cache: 'no-store',
      signal: AbortSignal.timeout(versionCheckTimeoutMs),
    });
    const newest = entryScriptOf(new DOMParser().parseFromString(await reply.text(), 'text/html'));
    return reply.ok && !!newest && newest !== entryScriptOf(document);
  } catch {
    // Then the page loads by itself when the service is back.
    container.controller(networkControllerProvider).noteOutcome(true);
    return false;
  }
}

/** At most once in a while, because some code loads at every start, and reloading may not help. */
function reloadApp(): void {
  // Don't interrupt someone who is typing. They can try again.
  if (document.activeElement?.matches('input, textarea')) return;
  if (Date.now() - Number(sessionStorage.getItem(restartKey)) < reloadIntervalMs) return;
  sessionStorage.setItem(restartKey, String(Date.now()));
  location.reload();
}

/**
 * Loads code on demand. If the code belongs to an outdated version, reloads the app. Also after repeated failures, because
 * some browsers remember a failed import.
 */
export function codeLoader<T>(load: () => Promise<T>): () => Promise<T> {
  let onlineFailures = 0;
  return async () => {
    try {
      return await load();
    } catch (error) {
      if (navigator.onLine) onlineFailures += 1;
      if (onlineFailures > mostOnlineFailures || (await isOutdated())) reloadApp();
      throw error;
    }
  };
}

type PageOnDemand<P> = ComponentType<P> & {
  /** Loads the code ahead, for example in case the device goes offline. Opening the page retries a failure. */
  readonly preload: () => void;
};

/**
 * A page whose code loads when it is first opened. Meanwhile, and after a failure, it shows a frame with a back button.
 */
export function onDemand<P extends object>(
  load: () => Promise<ComponentType<P>>,
  Frame: ComponentType<{ readonly children: ReactNode }> = AppPageFrame,
): PageOnDemand<P> {
  const loadCode = codeLoader(load);
  let loaded: ComponentType<P> | undefined;
  function PageOnDemand(props: P) {
    const [PageView, setPageView] = useState(() => loaded);
    const [isLoading, setIsLoading] = useState(PageView === undefined);

    useEffect(() => {
      if (!isLoading) return undefined;
      let isWanted = true;
      const finish = (change: () => void) => {
        if (!isWanted) return;
        change();
        setIsLoading(false);
      };
      loadCode().then(
        (component) => {
          loaded = component;
          finish(() => setPageView(() => component));
        },
        (error: unknown) => {
          AppLogger.error('[路由][onDemand] 页面代码加载失败', error);
          finish(() => undefined);
        },
      );
      return () => {
        isWanted = false;
      };
    }, [isLoading]);

    if (PageView) return <PageView {...props} />;
    return (
      <Frame>
        {isLoading ? (
          <div className={styles.loading}>
            <LoadingView />
          </div>
        ) : (
          <NetworkErrorView onRetry={() => setIsLoading(true)} />
        )}
      </Frame>
    );
  }
  return Object.assign(PageOnDemand, {
    preload() {
      load().then(
        (component) => (loaded = component),
        () => undefined,
      );
    },
  });
}

/** A part of a page whose code loads after the page has rendered. Shows nothing until then, or if that fails. */
export function lazyPart<P extends object>(load: () => Promise<ComponentType<P>>): ComponentType<P> {
  return function LazyPart(props: P) {
    const [Part, setPart] = useState<ComponentType<P>>();
    useEffect(() => {
      load().then(
        (component) => setPart(() => component),
        (error: unknown) => AppLogger.warning(`[路由][afterwards] 代码加载失败: ${String(error)}`),
      );
    }, []);
    return Part && <Part {...props} />;
  };
}
