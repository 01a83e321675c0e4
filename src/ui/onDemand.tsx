import { useEffect, useState, type ComponentType } from 'react';
import { AppLogger } from '../core/log.ts';
import { AppPageFrame } from './PageFrame.tsx';
import { LoadingView, NetworkErrorView } from './PagedList.tsx';
import styles from './onDemand.module.css';

/** A page whose code is loaded when it is first opened, and again after a failure when the person asks. */
export function onDemand<P extends object>(load: () => Promise<ComponentType<P>>): ComponentType<P> {
  let loaded: ComponentType<P> | undefined;
  return function PageOnDemand(props: P) {
    const [PageView, setPageView] = useState(() => loaded);
    const [onlineFailures, setOnlineFailures] = useState(0);
    const [isLoading, setIsLoading] = useState(PageView === undefined);

    useEffect(() => {
      if (!isLoading) return undefined;
      let isWanted = true;
      const finish = (change: () => void) => {
        if (!isWanted) return;
        change();
        setIsLoading(false);
      };
      load().then(
        (component) => {
          loaded = component;
          finish(() => setPageView(() => component));
        },
        (error: unknown) => {
          AppLogger.error('[路由][onDemand] 页面代码加载失败', error);
          finish(() => navigator.onLine && setOnlineFailures((count) => count + 1));
        },
      );
      return () => {
        isWanted = false;
      };
    }, [isLoading]);

    const retry = () => {
      // Online, and still not there: a new version has taken its place, which only a fresh start finds.
      if (onlineFailures > 1) location.reload();
      else setIsLoading(true);
    };
    if (PageView) return <PageView {...props} />;
    return (
      <AppPageFrame>
        {isLoading ? (
          <div className={styles.loading}>
            <LoadingView />
          </div>
        ) : (
          <NetworkErrorView onRetry={retry} />
        )}
      </AppPageFrame>
    );
  };
}
