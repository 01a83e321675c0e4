import { currentUserIdProvider } from '../account/session/authController.ts';
import { container, valueProvider } from '../core/state.ts';

/*
 * Revisions put the user's actions and the service's answers in one order. An answer says nothing about actions that
 * came after its request.
 */

let last = 0;

const firstOfAccountProvider = valueProvider('firstOfAccountProvider', (ref) => {
  ref.watch(currentUserIdProvider);
  last += 1;
  return last;
});

/** Take one before a request and pass it on with the answer, for example to `seedFromWorks`. */
export function nextRevision(): number {
  container.read(firstOfAccountProvider);
  last += 1;
  return last;
}

/** False for requests that were sent before this account signed in. */
export const isOfThisAccount = (revision: number) => revision > container.read(firstOfAccountProvider);
