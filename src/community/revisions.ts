import { currentUserIdProvider } from '../account/session/authController.ts';
import { container, valueProvider } from '../core/state.ts';

/*
 * What the signed-in person does and what the service says of it, in one order: an answer says nothing of what was done
 * after it was asked for.
 */

let last = 0;

const firstOfAccountProvider = valueProvider('firstOfAccountProvider', (ref) => {
  ref.watch(currentUserIdProvider);
  last += 1;
  return last;
});

/** Take one before a request, and hand it on with the answer, for example to `seedFromWorks`. */
export function nextRevision(): number {
  container.read(firstOfAccountProvider);
  last += 1;
  return last;
}

/** What was asked for before this account came says nothing about it. */
export const isOfThisAccount = (revision: number) => revision > container.read(firstOfAccountProvider);
