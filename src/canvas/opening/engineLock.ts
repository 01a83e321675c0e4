/*
 * The engine has one document: with a second canvas in it, the first would be saved as that one. So the pages that
 * people draw on take turns, whether they are the host's or the app's own.
 */

interface Turn {
  readonly close: () => Promise<unknown>;
  readonly end: Promise<void>;
}

let current: Turn | undefined;

/** Has the canvas that is open saved and closed, on whichever page it is. */
export async function closeOpenCanvas(): Promise<void> {
  const turn = current;
  await turn?.close();
  await turn?.end;
}

/** Answers once the engine is free, with a function that ends the turn. `close` is for those who come next. */
export async function lockEngine(close: Turn['close']): Promise<() => void> {
  while (current) await closeOpenCanvas();
  let finish!: () => void;
  const turn = { close, end: new Promise<void>((resolve) => (finish = resolve)) };
  current = turn;
  return () => {
    current = undefined;
    finish();
  };
}
