/** Duration of each frame, in milliseconds. */
export type Frames = readonly number[];

/** Times the page's frames until the work is done. */
export async function watchFrames(work: () => Promise<void>): Promise<Frames> {
  const times: number[] = [];
  let isDone = false;
  // The flag is also set when the work fails, so the loop ends and awaiting the promise below
  // passes the error on.
  const done = work().finally(() => (isDone = true));
  let last = await new Promise<number>(requestAnimationFrame);
  while (!isDone) {
    const now = await new Promise<number>(requestAnimationFrame);
    times.push(now - last);
    last = now;
  }
  await done;
  return times;
}

/**
 * Needs at least one frame. Frames of 10, 20 and 30 ms give 3 × 1000 / 60 = 50.0 frames per second
 * and a longest frame of 30 ms.
 */
export function figuresOf(work: string, frames: Frames): Readonly<Record<string, string>> {
  const total = frames.reduce((sum, time) => sum + time, 0);
  return {
    [`frames per second while ${work}, for ${(total / 1000).toFixed(1)} s`]: (
      (1000 * frames.length) /
      total
    ).toFixed(1),
    [`the longest frame while ${work}`]: `${Math.max(...frames).toFixed(0)} ms`,
  };
}
