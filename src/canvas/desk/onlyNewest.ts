/**
 * Runs one call at a time. Of the calls that arrive meanwhile, only the newest runs next. Use it for values that follow
 * a finger. Resolves when no call is left.
 */
export function onlyNewest<A extends unknown[]>(
  run: (...args: A) => Promise<unknown>,
): (...args: A) => Promise<void> {
  let next: A | undefined;
  let running: Promise<void> | undefined;
  const work = async () => {
    while (next) {
      const args = next;
      next = undefined;
      await run(...args);
    }
  };
  return (...args) => {
    next = args;
    running ??= work().finally(() => (running = undefined));
    return running;
  };
}
