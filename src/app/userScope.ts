import { openAccountCanvases } from '../canvas/documents/accountCanvases.ts';
import { CanvasStorage } from '../canvas/documents/canvasList.ts';
import { closeOpenCanvas } from '../canvas/opening/engineLock.ts';
import { logTaggedWarning } from '../core/log.ts';
import type { UserScopedService } from '../account/session/userScope.ts';

/** Services with files or connections for each account. They switch accounts in this order. */
export const userScope: readonly UserScopedService[] = [
  {
    label: '画布缓存',
    async bind(userId) {
      await openAccountCanvases(userId);
      setTimeout(() => void tidyDrawingFiles(), 5000);
    },
    isRequired: true,
    prepareForLogout: closeOpenCanvas,
    clear: () => CanvasStorage.clearCurrentUser(),
  },
  {
    label: '推送',
    async prepareForLogout() {
      const { preparePushForLogout } = await import('../features/push/remotePush.ts');
      await preparePushForLogout();
    },
  },
];

/** Runs in the background, so that it doesn't delay the start. */
async function tidyDrawingFiles(): Promise<void> {
  try {
    const { finishInterruptedWork } = await import('../canvas/documents/canvasLifecycle.ts');
    await finishInterruptedWork();
    const { shrinkFilms } = await import('../canvas/documents/playback/budget.ts');
    const { BrushLibrary } = await import('../brush/store/library.ts');
    await new BrushLibrary().removeUnusedImages();
    await shrinkFilms();
  } catch (error) {
    // Offline, this code may be missing. The next start does the rest.
    logTaggedWarning('画布存储', 'tidyDrawingFiles', `整理未完成 error=${String(error)}`);
  }
}
