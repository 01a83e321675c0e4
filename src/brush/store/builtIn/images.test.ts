import { expect, test } from 'vitest';
import { builtInGroups } from '../builtIn.ts';
import { brushImages, headPaths, texturePaths } from './images.ts';

test('all pictures of built-in brushes exist', () => {
  const missing = builtInGroups
    .flatMap(({ brushes }) => brushes)
    .flatMap(({ settings: { image, texture } }) => [
      `assets/headImage/${image}`,
      ...(texture ? [`assets/bgTexture/${texture}`] : []),
    ])
    .filter((path) => !brushImages.has(path));
  expect(missing).toEqual([]);
  expect([headPaths.length, texturePaths.length]).toEqual([83, 34]);
});
