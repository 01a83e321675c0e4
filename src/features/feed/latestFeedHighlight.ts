import type { WorkViewModel } from '../../community/works/works.ts';
import { currentUserIdProvider } from '../../account/session/authController.ts';
import { Controller, controllerProvider } from '../../core/state.ts';

const outlineMs = 3000;

/** Outlines works in the latest feed that have just passed the review, once each. */
class LatestFeedHighlightController extends Controller<ReadonlySet<string>> {
  readonly #seen = new Set<string>();
  readonly #timers = new Set<ReturnType<typeof setTimeout>>();

  override build(): ReadonlySet<string> {
    const { ref } = this;
    ref.watch(currentUserIdProvider);
    ref.onDispose(() => this.#timers.forEach(clearTimeout));
    return new Set();
  }

  outline(ids: readonly string[]): void {
    const fresh = ids.filter((id) => !this.#seen.has(id));
    if (fresh.length === 0) return;
    for (const id of fresh) this.#seen.add(id);
    this.state = new Set([...this.state, ...fresh]);
    const timer = setTimeout(() => {
      this.#timers.delete(timer);
      this.state = new Set([...this.state].filter((id) => !fresh.includes(id)));
    }, outlineMs);
    this.#timers.add(timer);
  }

  presentFromWorks(works: readonly WorkViewModel[]): void {
    this.outline(
      works.filter((work) => work.shouldHighlight && work.auditStatus === 1).map((work) => work.id),
    );
  }

  clear(): void {
    if (this.state.size > 0) this.state = new Set();
  }
}

export const latestFeedHighlightControllerProvider = controllerProvider(
  'latestFeedHighlightControllerProvider',
  () => new LatestFeedHighlightController(),
);
