import { openAccountCanvases } from '../canvas/documents/accountCanvases.ts';
import { CanvasStorage } from '../canvas/documents/canvasList.ts';
import { closeOpenCanvas } from '../canvas/opening/engineLock.ts';
import type { UserScopedService } from '../account/session/userScope.ts';

/** The services with files or a connection of their own for each account, in the order in which they turn to it. */
export const userScope: readonly UserScopedService[] = [
  {
    label: '画布缓存',
    async bind(userId) {
      await openAccountCanvases(userId);
      setTimeout(() => void finishCanvasWork(), 5000);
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

/** Nobody waits for it, so it doesn't hold up the start. */
async function finishCanvasWork(): Promise<void> {
  const { finishInterruptedWork } = await import('../canvas/documents/canvasLifecycle.ts');
  await finishInterruptedWork();
}
