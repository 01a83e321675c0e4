import { device } from '../core/host/device.ts';
import { clearTemporaryFiles } from '../core/files.ts';
import { ClientInstanceIdService } from '../core/instanceId.ts';
import { AppLogger } from '../core/log.ts';
import { goHomeAndResume, goToLocation, RouterStartupGate } from '../core/navigation.ts';
import { container, Controller, controllerProvider } from '../core/state.ts';
import { preferences } from '../core/storage.ts';
import { wait } from '../core/wait.ts';
import { applyStoredApiBaseUrl } from '../data/server.ts';
import { authControllerProvider } from '../account/session/authController.ts';
import { checkSessionAfterStart } from '../account/session/endSession.ts';
import { IncomingFileService } from './incomingFiles.ts';
import { findClosedStorage, findObstacle, type Obstacle } from './obstacles.ts';
import { showPrivacyConsentGate } from './PrivacyConsent.tsx';
import { SdkInitService } from './sdkInit.ts';

/** All steps of the start that can take time or fail. */
class StartUpController extends Controller<'starting' | 'asking' | 'started' | 'failed' | Obstacle> {
  override build() {
    return 'starting' as const;
  }

  async start(): Promise<void> {
    try {
      applyStoredApiBaseUrl();
      const isKnown = preferences.getBool('has_agreed_privacy');
      const obstacle = findObstacle() ?? (isKnown ? undefined : await findClosedStorage());
      if (obstacle) return this.#refuse(obstacle);
      await prepareInstallation();
      if (!isKnown) {
        this.state = 'asking';
        if (!(await showPrivacyConsentGate())) {
          await device.call('closeApp');
          return;
        }
        preferences.set('has_agreed_privacy', true);
        this.state = 'starting';
      }
      await Promise.all([SdkInitService.ensureInitialized(), container.ready(authControllerProvider)]);
      RouterStartupGate.markReady();
      goHomeAndResume();
      this.state = 'started';
      await wait(firstPageDelayMs);
      void IncomingFileService.init();
      setTimeout(() => void clearLeftovers(), leftoverDelayMs);
      // No request can be sent without this id.
      await ClientInstanceIdService.getId();
      void checkSessionAfterStart();
      // Returning users could store files last time, so they don't wait for this check.
      const closed = isKnown ? await findClosedStorage() : undefined;
      if (!closed) return;
      this.#refuse(closed);
      goToLocation('/splash');
    } catch (error) {
      AppLogger.handle(error, 'start-up');
      this.state = 'failed';
      goToLocation('/splash');
    }
  }

  #refuse(obstacle: Obstacle): void {
    AppLogger.error(`[启动][StartUpController] 无法保存画作: ${obstacle}`);
    this.state = obstacle;
  }
}

/** The first page renders first. */
const firstPageDelayMs = 50;
const leftoverDelayMs = 5000;

/** Deletes the temporary files of tabs that were closed before they could. */
async function clearLeftovers(): Promise<void> {
  try {
    await clearTemporaryFiles();
  } catch (error) {
    AppLogger.error('[启动][clearLeftovers] 清理临时文件失败', error);
  }
}

export const startUpProvider = controllerProvider('startUpProvider', () => new StartUpController());

async function prepareInstallation(): Promise<void> {
  const isFirstRun = preferences.getBool('is_first_run', true);
  if (!preferences.has('marketing_install_classification_v1')) {
    preferences.set('marketing_install_classification_v1', isFirstRun ? 'new_install' : 'existing_install');
  }
  if (isFirstRun) await ClientInstanceIdService.resetForFreshInstall();
}
