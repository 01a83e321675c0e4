import type { Size } from '../pixels/geometry.ts';
import { wait } from '../wait.ts';

/** By how many pixels the area has grown at each step; negative if it has shrunk. */
const smallGrowth = { steps: [-30, -25, -20, -15, -11, -8, -5, -3, -1, 0, 2, 0], stepMs: 18 };
const largeGrowth = {
  steps: [-50, -49, -47, -44, -40, -36, -32, -28, -24, -20, -16, -12, -9, -6, -4, -2, -1, 1, 0],
  stepMs: 44,
};
const largeCanvas = 1_400_000;

/** Shows how a dropped colour spreads. A slow device skips steps. Ends early when `show` returns false. */
export async function spreadColor({ width, height }: Size, show: (growth: number) => unknown): Promise<void> {
  const { steps, stepMs } = width * height >= largeCanvas ? largeGrowth : smallGrowth;
  const begin = performance.now();
  for (let step = 0; step < steps.length; step = Math.floor((performance.now() - begin) / stepMs)) {
    const [goesOn] = await Promise.all([show(steps[step]!), wait(stepMs)]);
    if (goesOn === false) return;
  }
}
