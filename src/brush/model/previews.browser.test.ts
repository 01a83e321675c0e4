import { expect, test } from 'vitest';
import { BrushLibrary } from '../store/library.ts';
import { strokePreviews } from './previews.ts';

test('the sample strokes of all built-in brushes come with the app', async () => {
  const groups = await new BrushLibrary().groups();
  const brushes = groups.flatMap((group) => group.brushes.map(({ settings }) => settings));
  // There is no engine here that could draw the missing ones.
  await expect
    .poll(() => strokePreviews(brushes), { message: 'Run scripts/make-brush-strokes.ts' })
    .not.toContain(null);
});
