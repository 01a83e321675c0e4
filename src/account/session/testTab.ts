import {
  connectNavigation,
  currentLocation,
  goToLocation,
  RouterStartupGate,
} from '../../core/navigation.ts';
import { container } from '../../core/state.ts';
import { preferences } from '../../core/storage.ts';
import { apiBaseUrl, applyStoredApiBaseUrl, storeApiBaseUrl } from '../../data/server.ts';
import { AuthRepository, UserRepository } from '../authRepository.ts';
import { authControllerProvider, isLoggedIn } from './authController.ts';
import { connectUserScope } from './userScope.ts';

/* A tab of the app without screens. Tests load this file into several frames, each with its own modules. */

preferences.set('is_first_run', false);
applyStoredApiBaseUrl();
connectNavigation({
  router: (location) => ({ content: location }),
  mayOpen: (location) => location === '/' || isLoggedIn(),
});
RouterStartupGate.markReady();

/** The calls of the user-scoped service below, in order. */
export const heard: string[] = [];

/** Set `isBroken` to make the next login fail. */
export const canvases = { isBroken: false };

connectUserScope([
  {
    label: '画布缓存',
    isRequired: true,
    bind: (id) => {
      if (canvases.isBroken) throw new Error('no space left');
      heard.push(`bind ${id}`);
    },
    prepareForLogout: async () => {
      await new Promise((resolve) => setTimeout(resolve, 20));
      heard.push('save');
    },
    clear: () => heard.push('clear'),
  },
]);

export { apiBaseUrl, AuthRepository, currentLocation, goToLocation, storeApiBaseUrl, UserRepository };
export const auth = container.controller(authControllerProvider);
export const ready = () => container.ready(authControllerProvider);
export const userId = () => (isLoggedIn() ? auth.state.value?.user?.id : undefined);
