/*
 * Wires up the account endpoints: it builds one set of helpers over the shared service and hands
 * that set to the sign-in routes, mounted for guests, and to the three families mounted for
 * members. It also hooks into the end of an account, which `Deletions` sets off through
 * `users.end`, to clear what these helpers hold about the person.
 */
import type { Family } from '../service.ts';
import { accountDeletionRoutes } from './accountDeletion.ts';
import type { Accounts } from './accounts.ts';
import { Attempts } from './attempts.ts';
import { authRoutes } from './auth.ts';
import { Deletions } from './deletions.ts';
import { Identities } from './identities.ts';
import { meRoutes } from './me.ts';
import { profileRoutes } from './profile.ts';
import { Proofs } from './proofs.ts';
import { Registrations } from './registrations.ts';
import { SmsCodes } from './smsCodes.ts';

/** Signing in, the account's own data, and deleting the account. */
export const account: Family = (service, routes) => {
  const { store, users } = service;
  const attempts = new Attempts(service);
  const accounts: Accounts = {
    ...service,
    attempts,
    identities: new Identities(store),
    codes: new SmsCodes(service, attempts),
    registrations: new Registrations(store, attempts),
    proofs: new Proofs(store),
    deletions: new Deletions(service),
  };
  users.onEnd((userId) => {
    // Codes are forgotten by phone number, not by user id, so the number has to be read while the
    // identities still exist.
    for (const { kind, key } of accounts.identities.of(userId)) {
      if (kind === 'MOBILE') accounts.codes.forget(key);
      accounts.identities.unbind(userId, kind);
    }
    for (const table of ['proofs', 'registrations']) {
      store.run(`delete from ${table} where user_id = ?`, userId);
    }
  });
  routes.guests.route('/auth', authRoutes(accounts));
  for (const family of [meRoutes, accountDeletionRoutes, profileRoutes])
    routes.members.route('/', family(accounts));
};
