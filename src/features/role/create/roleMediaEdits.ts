import type { MediaAsset, MediaOrigin } from '../../../community/roles/roles.ts';
import { withMoved } from '../../../ui/lineSorting.ts';
import type { RoleEditor } from './roleEditor.ts';

/* Changes to the media of a role. New files are copied into its draft first. */

export const freeMediaSlots = ({ state }: RoleEditor): number =>
  Math.max(0, state.maximumMediaCount - state.mediaItems.length);

/** Adds as many as fit. Resolves to whether all were added. */
export async function addMedia(editor: RoleEditor, items: readonly MediaAsset[]): Promise<boolean> {
  const kept: MediaAsset[] = [];
  for (const item of items.slice(0, freeMediaSlots(editor))) {
    const source = await editor.keepFile(item.source);
    const cover = item.cover && (await editor.keepFile(item.cover));
    if (source === undefined || cover === undefined) return false;
    kept.push({ ...item, source, cover });
  }
  const taken = kept.slice(0, freeMediaSlots(editor));
  editor.change({ mediaItems: [...editor.state.mediaItems, ...taken] });
  return taken.length === items.length;
}

export function removeMedia(editor: RoleEditor, id: string): void {
  editor.change({ mediaItems: editor.state.mediaItems.filter((item) => item.id !== id) });
}

export function moveMedia(editor: RoleEditor, id: string, to: number): void {
  editor.change({ mediaItems: withMoved(editor.state.mediaItems, id, to) });
}

export async function setVideoCover(editor: RoleEditor, id: string, path: string): Promise<void> {
  const cover = await editor.keepFile(path);
  if (!cover) return;
  editor.change({
    mediaItems: editor.state.mediaItems.map((item) =>
      item.id === id ? { ...item, cover, coverObjectKey: null } : item,
    ),
  });
}

export async function setAvatar(editor: RoleEditor, path: string): Promise<void> {
  const avatarUrl = await editor.keepFile(path);
  if (avatarUrl) editor.change({ avatarUrl, avatarObjectKey: null });
}

export async function applyThreeViewImage(
  editor: RoleEditor,
  path: string,
  threeViewSource: MediaOrigin,
): Promise<void> {
  const threeViewAsset = await editor.keepFile(path);
  if (threeViewAsset) editor.change({ threeViewAsset, threeViewObjectKey: null, threeViewSource });
}

export function clearThreeView(editor: RoleEditor): void {
  editor.change({ threeViewAsset: null, threeViewObjectKey: null, threeViewSource: 'upload' });
}
