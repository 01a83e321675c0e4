import { useEffect, useState, type ComponentType, type ReactNode } from 'react';
import { AppLogger } from '../core/log.ts';
import { AppPageFrame } from './PageFrame.tsx';
import { LoadingView, NetworkErrorView } from './PagedList.tsx';
import styles from './onDemand.module.css';

const mostOnlineFailures = 2;

/** In milliseconds. */
const longestLook = 5000;
const restartInterval = 10 * 60_000;
const restartKey = 'zenvo.started_anew_at';

/** The script that a page of the app begins with. Others, such as the one where a hotel's guests sign in, have none. */
const startOf = (page: Document) =>
  page.querySelector('script[type="module"][src^="/"]')?.getAttribute('src');

/** Whether the service has another version of the app by now: the code of this one is gone then. */
async function isOutdated(): Promise<boolean> {
  try {
    const reply = await fetch(location.pathname, {
      cache: 'no-store',
      signal: AbortSignal.timeout(longestLook),
    });
    const newest = startOf(new DOMParser().parseFromString(await reply.text(), 'text/html'));
    return reply.ok && !!newest && newest !== startOf(document);
  } catch {
    return false;
  }
}

/** Where it doesn't help, it isn't done again and again: some code is asked for at every start. */
function startAnew(): void {
  // Whoever writes would lose their place. What they need can be asked for again.
  if (document.activeElement?.matches('input, textarea')) return;
  if (Date.now() - Number(sessionStorage.getItem(restartKey)) < restartInterval) return;
  sessionStorage.setItem(restartKey, String(Date.now()));
  location.reload();
}

/**
 * For code that is only needed once somebody asks for it. Where a new version of the app has taken its place, the app
 * starts anew; so it does when the code doesn't come again and again, for some browsers ask only once.
 */
export function codeLoader<T>(load: () => Promise<T>): () => Promise<T> {
  let onlineFailures = 0;
  return async () => {
    try {
      return await load();
    } catch (error) {
      if (navigator.onLine) onlineFailures += 1;
      if (onlineFailures > mostOnlineFailures || (await isOutdated())) startAnew();
      throw error;
    }
  };
}

type PageOnDemand<P> = ComponentType<P> & {
  /** Has the code there before the page is opened, for the line may be gone by then. Opening it tries again. */
  readonly preload: () => void;
};

/**
 * A page whose code is loaded when it is first opened, and again after a failure when the person asks. Until then a
 * frame stands there, from which the person can go back.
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

/** A part of a page whose code comes once the page stands. Until then, and where it doesn't come, there is nothing. */
export function afterwards<P extends object>(load: () => Promise<ComponentType<P>>): ComponentType<P> {
  return function Afterwards(props: P) {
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
