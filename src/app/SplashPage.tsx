import { AppButton } from '../ui/AppButton.tsx';
import { useValue } from '../ui/hooks.ts';
import { LoadingSpinner } from '../ui/motion.tsx';
import styles from './SplashPage.module.css';
import { startUpProvider } from './startUp.ts';

/** Stands while the app starts. */
export function SplashPage() {
  const phase = useValue(startUpProvider);
  return (
    <main className={styles.splash}>
      {phase === 'starting' && (
        <div className={styles.indicator} role="status" aria-label="应用初始化中">
          <LoadingSpinner size={32} color="white" />
        </div>
      )}
      {phase === 'failed' && (
        <div className={styles.failure} role="alert">
          <h1>Zenvo没能打开</h1>
          <p>请确认设备还有存储空间，浏览器允许保存数据，然后再试一次。</p>
          <AppButton width={160} onTap={() => location.reload()}>
            重试
          </AppButton>
        </div>
      )}
    </main>
  );
}
