/** Repeats an action at an interval, in milliseconds, until the service closes. */
export type Every = (interval: number, action: () => void) => void;

/** Repeats a step for about 10 ms, so that other requests needn't wait. Returns whether there may be more to do. */
export function doSome(step: () => boolean): boolean {
  const end = performance.now() + 10;
  while (step()) if (performance.now() > end) return true;
  return false;
}
