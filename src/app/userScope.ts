import { CanvasStorage } from '../canvas/documents/canvasList.ts';
import type { UserScope } from '../features/account/session/userScope.ts';

/** What belongs to the account that is signed in, in the order in which it is bound and cleared. */
export const userScope: UserScope = {
  services: [
    {
      label: '画布缓存',
      bind: (userId) => CanvasStorage.bindAccount(userId),
      isRequired: true,
      clear: () => CanvasStorage.clearCurrentUser(),
    },
  ],
  states: [],
  publicStates: [],
};
