import { useEffect, useState, useSyncExternalStore, type ReactNode } from 'react';
import { MdWifi, MdWifiOff } from 'react-icons/md';
import { pages } from '../core/navigation.ts';
import { container } from '../core/state.ts';
import { isOffline, networkControllerProvider, type NetworkStatus } from '../data/network.ts';
import { useValue } from './hooks.ts';
import styles from './NetworkStatusBanner.module.css';
import { showOverlayToast } from './notices.tsx';

/** Shorter interruptions aren't shown, in milliseconds. */
const offlineDelay = 800;
const restoredTime = 2000;

const hasStillPage = () =>
  pages.entries.findLast(({ page }) => page.isOpaque !== false)?.page.isStill === true;

/** Shows a message above the pages when the network is lost and when it is back. */
export function NetworkStatusBanner({ children }: { readonly children: ReactNode }) {
  const offline = isOffline(useValue(networkControllerProvider));
  const [shown, setShown] = useState<'offline' | 'restored'>();
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined;
    const follow = (status: NetworkStatus) => {
      clearTimeout(timer);
      if (isOffline(status)) {
        setShown((before) => (before === 'restored' ? undefined : before));
        timer = setTimeout(() => setShown('offline'), offlineDelay);
      } else {
        setShown((before) => (before === 'offline' ? 'restored' : before));
        timer = setTimeout(() => setShown(undefined), restoredTime);
      }
    };
    follow(container.read(networkControllerProvider));
    const stop = container.listen(networkControllerProvider, follow);
    return () => {
      stop();
      clearTimeout(timer);
    };
  }, []);
  const isStill = useSyncExternalStore(pages.subscribe, hasStillPage);
  // A banner would push the drawing down.
  const isToast = isStill && shown === 'offline';
  useEffect(() => {
    if (isToast) showOverlayToast('网络连接已断开');
  }, [isToast]);
  const isBanner = shown !== undefined && !isStill;
  return (
    <div className={styles.screen} data-banner={isBanner ? '' : undefined}>
      <div
        className={styles.banner}
        data-offline={offline || undefined}
        role="status"
        aria-hidden={!isBanner}
      >
        {offline ? <MdWifiOff /> : <MdWifi />}
        <span>{offline ? '网络连接已断开' : '网络已恢复'}</span>
      </div>
      <div className={styles.pages}>{children}</div>
    </div>
  );
}
