import { device } from '../../../core/host/device.ts';
import { isHttpUrl } from '../../../core/links.ts';
import { AppLogger } from '../../../core/log.ts';
import { container, Controller, controllerProvider } from '../../../core/state.ts';
import { AppButton } from '../../../ui/AppButton.tsx';
import { showDialog } from '../../../ui/dialogs.tsx';
import { useValue } from '../../../ui/hooks.ts';
import { usePage } from '../../../ui/PageStackView.tsx';
import { ProgressBar } from '../../../ui/ProgressBar.tsx';
import { adaptiveValue, useLayout } from '../../../ui/theme.ts';
import styles from './AppUpdateDialog.module.css';
import { AppUpdateService, type AppVersionInfo } from './AppUpdateService.ts';

interface AppUpdateDialogState {
  readonly phase: 'ready' | 'downloading' | 'downloaded' | 'failed';
  /** From 0 to 1. */
  readonly progress: number;
  /** The downloaded package. */
  readonly filePath?: string;
  readonly errorMessage?: string;
}

class AppUpdateDialogController extends Controller<AppUpdateDialogState> {
  override build(): AppUpdateDialogState {
    // Closing the dialog cancels its download.
    this.ref.onDispose(() => AppUpdateService.cancelDownload());
    return { phase: 'ready', progress: 0 };
  }

  async handleUpdate({ downloadUrl }: AppVersionInfo): Promise<void> {
    const { updatesByReload } = await device.call('getPackageInfo');
    if (updatesByReload) return location.reload();
    if (!isHttpUrl(downloadUrl)) {
      AppLogger.warning(
        `[AppUpdateDialogController][handleUpdate] 更新链接异常，平台=ANDROID，链接=${downloadUrl}`,
      );
      this.#fail('更新链接异常，请稍后重试');
      return;
    }
    const { ref } = this;
    this.state = { phase: 'downloading', progress: 0 };
    const filePath = await AppUpdateService.downloadApk(downloadUrl, (received, total) => {
      if (total > 0) this.state = { ...this.state, progress: received / total };
    });
    if (!ref.isCurrent) return;
    if (filePath === undefined) {
      this.#fail('下载失败，请检查网络后重试');
      return;
    }
    this.state = { phase: 'downloaded', progress: 1, filePath };
    await this.install();
  }

  async install(): Promise<void> {
    const { filePath } = this.state;
    if (filePath === undefined || (await AppUpdateService.installApk(filePath))) return;
    this.state = { ...this.state, errorMessage: '安装界面打开失败，请稍后重试' };
  }

  #fail(errorMessage: string): void {
    this.state = { phase: 'failed', progress: 0, errorMessage };
  }
}

const appUpdateDialogControllerProvider = controllerProvider(
  'appUpdateDialogControllerProvider',
  () => new AppUpdateDialogController(),
  { lifetime: 'watched' },
);

/**
 * Resolves when the dialog is closed. For a forced update, it can't be closed, and it reopens when other pages replace
 * the whole stack.
 */
export async function showAppUpdateDialog(info: AppVersionInfo): Promise<void> {
  container.invalidate(appUpdateDialogControllerProvider);
  do {
    await showDialog(<AppUpdateDialog info={info} />, {
      isDismissible: !info.isForceUpdate,
      isBackDismissible: !info.isForceUpdate,
      barrier: '#0000008a',
      motion: { kind: 'fade', in: 200, out: 150 },
    });
  } while (info.isForceUpdate);
}

function AppUpdateDialog({ info }: { readonly info: AppVersionInfo }) {
  const page = usePage();
  const buttonHeight = adaptiveValue(useLayout(), 44, 48);
  const { phase, progress, errorMessage } = useValue(appUpdateDialogControllerProvider);
  const controller = container.controller(appUpdateDialogControllerProvider);
  const update = () => controller.handleUpdate(info);
  const action = {
    ready: { label: '去更新', run: update },
    downloading: { label: '下载中...', run: undefined },
    downloaded: { label: '立即安装', run: () => controller.install() },
    failed: { label: '重新下载', run: update },
  }[phase];
  return (
    <section className={styles.dialog}>
      <h2 className={styles.title}>v{info.latestVersion}</h2>
      <p className={styles.notes}>{info.releaseNotes || '修复了已知问题，优化体验；'}</p>
      {phase === 'downloading' && (
        <div className={styles.progress}>
          <ProgressBar label="下载进度" value={progress} />
          {Math.trunc(Math.min(1, progress) * 100)}%
        </div>
      )}
      {errorMessage && (
        <p className={styles.error} role="alert">
          {errorMessage}
        </p>
      )}
      <AppButton
        type="gradient"
        height={buttonHeight}
        fontWeight={600}
        enabled={action.run !== undefined}
        onTap={action.run}
      >
        {action.label}
      </AppButton>
      {!info.isForceUpdate && phase !== 'downloading' && (
        <button className={styles.cancel} onClick={() => page.close()}>
          取消
        </button>
      )}
    </section>
  );
}
