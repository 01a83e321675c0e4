import { AppLogger } from '../../../core/log.ts';
import { AppUpdateService } from './AppUpdateService.ts';

let isDone = false;
let running: Promise<void> | undefined;

/** Checks for a new version once per start of the app. After a failure, the next call tries again. */
export const AppUpdateChecker = {
  /** Resolves after the check, or when the user has closed its dialog. */
  checkOnce(): Promise<void> {
    if (isDone) return Promise.resolve();
    running ??= check().finally(() => (running = undefined));
    return running;
  },
};

async function check(): Promise<void> {
  try {
    const info = await AppUpdateService.checkForUpdate();
    if (info.hasNewVersion) {
      const { showAppUpdateDialog } = await import('./AppUpdateDialog.tsx');
      await showAppUpdateDialog(info);
    } else AppLogger.info('[AppUpdateChecker][check] 当前没有可用更新');
    isDone = true;
  } catch {
    AppLogger.warning('[AppUpdateChecker][check] 版本检测异常，保留后续自动重试机会');
  }
}
