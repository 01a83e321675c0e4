/*
 * React plans most of its work with a MessageChannel. Once iOS has ended the browser's storage process (see `storage.ts`),
 * Safari delivers nothing through it any more, and the page hardly changes. Messages to the page itself still arrive, and
 * React prefers this function.
 */
if (navigator.vendor.startsWith('Apple')) {
  const waiting: (() => void)[] = [];
  addEventListener('message', ({ source }) => {
    if (source === window) waiting.shift()?.();
  });
  const setImmediate = (act: () => void) => {
    waiting.push(act);
    // Browser extensions listen, too, and many fail if it's null.
    postMessage({});
  };
  Object.assign(globalThis, { setImmediate });
}

export {};
