import { currentUserIdProvider } from '../account/session/authController.ts';
import { Controller } from '../core/state.ts';
import { showTruth, type ApiResult } from '../data/repository.ts';
import { isOfThisAccount, nextRevision } from './revisions.ts';

/*
 * Optimistic state: what the user does with roles, people or works shows on every screen at once, and is undone if the
 * service refuses. If no answer comes, the screens show what is true once the service is back. `works/collections.ts` is
 * a short example of such a button.
 *
 * Likes of works differ: they wait for a connection, in the queue of `works/interactions.ts`.
 */

interface Entry<T> {
  readonly value: T;
  /** Toggles that the service hasn't answered yet. */
  readonly pending: readonly (keyof T)[];
  /** When the value was last changed here or asked for. */
  readonly revision: number;
}

export abstract class ToggleController<K, T extends object> extends Controller<ReadonlyMap<K, Entry<T>>> {
  override build(): ReadonlyMap<K, Entry<T>> {
    this.ref.watch(currentUserIdProvider);
    return new Map();
  }

  /** Asks the service for the current value, or for those parts of it that a toggle can change. */
  protected abstract load(key: K): Promise<ApiResult<Partial<T>>>;

  /** Takes over the service's values, unless the user has changed them since `requested`, a revision. */
  protected seed(requested: number, values: readonly (readonly [K, T])[]): void {
    if (!isOfThisAccount(requested)) return;
    const next = new Map(this.state);
    for (const [key, value] of values) {
      if (this.#isUpToDate(key, requested)) next.set(key, { value, pending: [], revision: requested });
    }
    this.state = next;
  }

  #isUpToDate(key: K, requested: number): boolean {
    const { pending = [], revision = 0 } = this.state.get(key) ?? {};
    return pending.length === 0 && requested >= revision;
  }

  /** Call this after each change, since it may have got no answer. */
  correctAfter(change: ApiResult<unknown>, key: K): void {
    let requested = 0;
    const load = () => {
      requested = nextRevision();
      return this.load(key);
    };
    void showTruth(change, load, (truth) => {
      const shown = this.state.get(key);
      if (!truth.success || !shown || !this.#isUpToDate(key, requested)) return;
      this.change(key, { ...shown.value, ...truth.data });
      this.onCorrected(key, { ...shown.value, ...truth.data });
    });
  }

  /**
   * Shows `wanted` at once and sends it. `shown` is what the user saw when tapping. The service answers with the new
   * state of `what`, or with several fields. Resolves to undefined if nothing was sent, or the account has changed.
   */
  async toggle(
    key: K,
    shown: T,
    what: keyof T,
    wanted: Partial<T>,
    send: () => Promise<ApiResult<boolean | Partial<T>>>,
  ): Promise<ApiResult<unknown> | undefined> {
    const { ref } = this;
    const { value: before, pending } = this.state.get(key) ?? { value: shown, pending: [] as (keyof T)[] };
    // Guests see only after signing in that they have done this before.
    if (pending.includes(what) || before[what] === wanted[what]) return undefined;
    this.change(key, { ...before, ...wanted }, [...pending, what], before);
    const result = await send();
    if (!ref.isCurrent) return undefined;
    const now = this.state.get(key)!;
    const isDone = result.success && result.data !== before[what];
    const old = Object.keys(wanted).map((name) => [name, before[name as keyof T]]);
    const answer = isDone ? result.data : Object.fromEntries(old);
    const others = now.pending.filter((other) => other !== what);
    this.change(key, Object.assign({ ...now.value }, answer), others);
    this.correctAfter(result, key);
    return result;
  }

  /** Shows a change made here. */
  protected change(
    key: K,
    value: T,
    pending = this.state.get(key)?.pending ?? [],
    before = this.state.get(key)?.value,
  ): void {
    this.state = new Map(this.state).set(key, { value, pending, revision: nextRevision() });
    this.onChange(value, before);
  }

  protected onChange(_value: T, _before: T | undefined): void {}

  /** For events that otherwise fire when the service has answered. */
  protected onCorrected(_key: K, _value: T): void {}
}

/**
 * For endpoints that can only toggle. If the answer is the opposite of what the user wants, another device was faster or
 * an earlier answer got lost: toggles once more. Resolves to the final state.
 */
export async function toggleTo(
  wanted: boolean,
  send: () => Promise<ApiResult<{ readonly active: boolean | undefined }>>,
): Promise<ApiResult<boolean>> {
  let result = await send();
  if (result.success && result.data.active === !wanted) result = await send();
  return result.success ? { success: true, data: result.data.active ?? wanted } : result;
}
