import type { UserScope } from '../features/account/session/userScope.ts';

/** What belongs to the account that is signed in, in the order in which it is bound and cleared. */
export const userScope: UserScope = {
  services: [],
  states: [],
  publicStates: [],
};
