import { CanvasStorage } from '../canvas/documents/canvasList.ts';
import { drawingPage } from '../core/drawingPage.ts';
import type { UserScope } from '../account/session/userScope.ts';
import { compositionCanvasListProvider, compositionStudioLayoutProvider } from '../features/studio/state.ts';

/** What belongs to the account that is signed in, in the order in which it is bound and cleared. */
export const userScope: UserScope = {
  services: [
    {
      label: '画布缓存',
      async bind(userId) {
        await CanvasStorage.bindAccount(userId);
        setTimeout(() => void finishCanvasWork(), 5000);
      },
      isRequired: true,
      prepareForLogout: () => drawingPage.call('closeNativeNewCanvas'),
      clear: () => CanvasStorage.clearCurrentUser(),
    },
  ],
  states: [compositionCanvasListProvider, compositionStudioLayoutProvider],
  publicStates: [],
};

/** Nobody waits for it, so it doesn't hold up the start. */
async function finishCanvasWork(): Promise<void> {
  const { finishInterruptedWork } = await import('../canvas/documents/canvasLifecycle.ts');
  await finishInterruptedWork();
}
