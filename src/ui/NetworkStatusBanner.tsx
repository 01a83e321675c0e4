import { useEffect, useState, type ReactNode } from 'react';
import { MdWifi, MdWifiOff } from 'react-icons/md';
import { container } from '../core/state.ts';
import { isOffline, networkControllerProvider, type NetworkStatus } from '../data/network.ts';
import { useValue } from './hooks.ts';
import styles from './NetworkStatusBanner.module.css';

/** Shorter drops aren't worth a word, in milliseconds. */
const offlineDelay = 800;
const restoredTime = 2000;

/** The pages, and above them a word when the network is lost and when it is back. */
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
  return (
    <div className={styles.screen} data-banner={shown && ''}>
      <div className={styles.banner} data-offline={offline || undefined} role="status" aria-hidden={!shown}>
        {offline ? <MdWifiOff /> : <MdWifi />}
        {offline ? '网络连接已断开' : '网络已恢复'}
      </div>
      <div className={styles.pages}>{children}</div>
    </div>
  );
}
