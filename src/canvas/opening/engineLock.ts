/*
 * The engine has only one document, so only one drawing page can be open, the host's or the app's own. Otherwise one
 * canvas would be saved with the pixels of another.
 */

interface LockHolder {
  /** Saves and closes the canvas. */
  readonly close: () => Promise<unknown>;
  readonly released: Promise<void>;
}

let holder: LockHolder | undefined;

/** Saves and closes the open canvas, on whichever page it is. */
export async function closeOpenCanvas(): Promise<void> {
  const open = holder;
  await open?.close();
  await open?.released;
}

/** Closes the open canvas and takes the engine. Resolves to a function that releases it. */
export async function lockEngine(close: LockHolder['close']): Promise<() => void> {
  while (holder) await closeOpenCanvas();
  let resolveReleased!: () => void;
  holder = { close, released: new Promise<void>((resolve) => (resolveReleased = resolve)) };
  return () => {
    holder = undefined;
    resolveReleased();
  };
}
