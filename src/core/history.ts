import type { PageStack } from './pageStack.ts';

/**
 * Given up on after this time: `history.go` says nothing when there is nowhere to go. Long, since a busy device
 * may take seconds, and a move that comes after it looks like the person's way back.
 */
const moveTimeout = 10_000;

/**
 * Has the browser's history follow the stack, so that the phone's way back closes the top page. Each page has
 * an entry of its own, made when a tap opened it: browsers skip entries that come without one.
 */
export function followStack(stack: PageStack): void {
  // Entries of an earlier load of this tab lie before ours.
  let first = entryNumber(history.state);
  let position = 0;
  let last = 0;
  let moving: ReturnType<typeof setTimeout> | undefined;
  let isLeaving = false;

  const follow = () => {
    if (moving !== undefined) return;
    const target = stack.stepsBack;
    if (target > position && position === last) {
      position += 1;
      last = position;
      history.pushState({ entry: first + position }, '');
      follow();
    } else if (target !== position) {
      // Moving takes a while; what happens on the stack meanwhile is caught up with afterwards.
      moving = setTimeout(() => {
        moving = undefined;
        if (isLeaving) leaveApp();
      }, moveTimeout);
      history.go(Math.min(target, last) - position);
    }
  };

  /** Past the entries of an earlier load, once the browser has come to rest. */
  const leaveApp = () => {
    isLeaving = moving !== undefined;
    if (!isLeaving) history.go(-first - position - 1);
  };

  addEventListener('popstate', (event) => {
    const next = entryNumber(event.state) - first;
    const steps = position - next;
    position = next;
    if (moving !== undefined) {
      clearTimeout(moving);
      moving = undefined;
      if (isLeaving) return leaveApp();
    } else if (next < 0) {
      // Back from the first page.
      first += next;
      position = 0;
      last = 0;
      return leaveApp();
    } else {
      for (let step = 0; step < steps; step += 1) stack.back(leaveApp);
    }
    follow();
  });
  // What the app was opened with has been read; a reload starts afresh.
  history.replaceState({ entry: first }, '', '/');
  stack.subscribe(follow);
  follow();
}

function entryNumber(state: unknown): number {
  const entry = (state as { entry?: unknown } | null)?.entry;
  return typeof entry === 'number' ? entry : 0;
}
