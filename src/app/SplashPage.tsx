import { AppButton } from '../ui/AppButton.tsx';
import { useValue } from '../ui/hooks.ts';
import { LoadingSpinner } from '../ui/motion.tsx';
import { adaptiveValue, useLayout } from '../ui/theme.ts';
import styles from './SplashPage.module.css';
import { startUpProvider } from './startUp.ts';

/** Stands while the app starts. */
export function SplashPage() {
  const phase = useValue(startUpProvider);
  const layout = useLayout();
  return (
    <main className={styles.splash}>
      {phase === 'starting' && (
        <div className={styles.indicator} role="status" aria-label="应用初始化中">
          <LoadingSpinner size={adaptiveValue(layout, 24, 32)} color="white" />
        </div>
      )}
      {phase === 'failed' && (
        <div className={styles.failure} role="alert">
          <h1>Zenvo没能打开</h1>
          <p>
            {isSecureContext
              ? '请确认设备还有存储空间，浏览器允许保存数据，然后再试一次。'
              : '浏览器只在安全的地址保存画作，请用 https:// 开头的地址打开。'}
          </p>
          <AppButton width={160} onTap={() => location.reload()}>
            重试
          </AppButton>
        </div>
      )}
    </main>
  );
}
