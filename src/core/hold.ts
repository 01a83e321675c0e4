/**
 * Keeps something for this tab alone. Answers how to let go of it, or nothing when somebody else has it for longer than
 * the patience lasts, in milliseconds. A tab that ends lets go by itself.
 */
export function hold(name: string, patience = 0): Promise<(() => Promise<void>) | undefined> {
  const options = patience > 0 ? { signal: AbortSignal.timeout(patience) } : { ifAvailable: true };
  return new Promise((resolve, reject) => {
    const keep = (lock: Lock | null) => {
      if (!lock) return resolve(undefined);
      return new Promise<void>((letGo) => {
        const release = async () => {
          letGo();
          await held;
        };
        resolve(release);
      });
    };
    const held = navigator.locks.request(name, options, keep);
    held.catch((error: Error) => (error.name === 'TimeoutError' ? resolve(undefined) : reject(error)));
  });
}
