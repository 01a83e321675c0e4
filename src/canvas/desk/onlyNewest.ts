/**
 * Runs one call at a time, and of those that come meanwhile only the newest: for values that follow a finger. It
 * answers when all has been done.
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
