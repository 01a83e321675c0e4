import { AppLogger } from '../../../core/log.ts';
import { AppUpdateService } from './AppUpdateService.ts';

let isDone = false;
let running: Promise<void> | undefined;

/** Looks for a new version once in a run of the app, and again where that has failed. */
export const AppUpdateChecker = {
  /** Answers when there is nothing to tell, or when the person has closed the dialog. */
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
