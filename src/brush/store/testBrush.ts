import type { Brush } from '../model/brush.ts';
import type { BrushLibrary } from './library.ts';

/** For tests: adds a brush at the front of a group, and returns its id. */
export async function addBrush(
  library: BrushLibrary,
  groupId: string,
  title: string,
  settings: Brush,
): Promise<string> {
  const [brushId] = (await library.newIds(1)) as [string];
  await library.add(groupId, [{ brushId, title, settings }]);
  return brushId;
}
