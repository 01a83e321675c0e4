import { expect, test } from 'vitest';
import { staysInFilm } from './playbackTool.ts';

test('a film keeps a few hundred frames, evenly spaced from the first to the last stroke', () => {
  let frames: number[] = [];
  for (let count = 1; count <= 5000; count += 1) {
    frames = [...frames, count].filter((frame) => staysInFilm(frame, count));
    if (count <= 500) expect(frames).toHaveLength(count);
    else if (frames.length < 250 || frames.length > 501) expect.fail(`${frames.length} frames of ${count}`);
  }
  expect(frames.slice(0, 2)).toEqual([16, 32]);
  expect(frames.slice(-2)).toEqual([4992, 5000]);
});
