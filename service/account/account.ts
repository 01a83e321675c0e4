import type { Family, Service } from '../api.ts';
import { authRoutes } from './auth.ts';
import { Deletions } from './deletions.ts';
import { Identities } from './identities.ts';
import { meRoutes } from './me.ts';
import { Proofs } from './proofs.ts';
import { Registrations } from './registrations.ts';
import { SmsCodes } from './smsCodes.ts';

/** What the endpoints of accounts work with. */
export interface Accounts extends Service {
  readonly identities: Identities;
  readonly codes: SmsCodes;
  readonly registrations: Registrations;
  readonly proofs: Proofs;
  readonly deletions: Deletions;
}

/** Everything from the first login to the end of an account. */
export const account: Family = (service, routes) => {
  const { store } = service;
  const accounts: Accounts = {
    ...service,
    identities: new Identities(service),
    codes: new SmsCodes(store),
    registrations: new Registrations(store),
    proofs: new Proofs(store),
    deletions: new Deletions(service),
  };
  routes.guests.route('/auth', authRoutes(accounts));
  routes.members.route('/', meRoutes(accounts));
};
