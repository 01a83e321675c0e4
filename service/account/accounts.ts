/*
 * Gives the account endpoints the whole service plus the helpers that account.ts builds once, so
 * that all routes count, prove and delete through the same instances.
 */
import type { Service } from '../service.ts';
import type { Attempts } from './attempts.ts';
import type { Deletions } from './deletions.ts';
import type { Identities } from './identities.ts';
import type { Proofs } from './proofs.ts';
import type { Registrations } from './registrations.ts';
import type { SmsCodes } from './smsCodes.ts';

/** Shared by the account endpoints. */
export interface Accounts extends Service {
  readonly attempts: Attempts;
  readonly identities: Identities;
  readonly codes: SmsCodes;
  readonly registrations: Registrations;
  readonly proofs: Proofs;
  readonly deletions: Deletions;
}
