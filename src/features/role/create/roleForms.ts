import { roleFormOf, type RoleForm } from '../../../community/roles/roleDrafts.ts';
import type { MediaAsset, RoleListItem } from '../../../community/roles/roles.ts';
import { fileExists, isLocalFile } from '../../../core/files.ts';
import type { JsonMap } from '../../../core/json.ts';

/* Prepares the form that the editor starts with. */

export const formOfRole = (role: RoleListItem): RoleForm => ({
  name: role.name,
  intro: role.oneLiner,
  setting: role.description,
  avatarUrl: role.avatarUrl || null,
  avatarObjectKey: role.avatarObjectKey,
  mediaItems: role.media,
  threeViewAsset: role.threeViewUrl || null,
  threeViewObjectKey: role.threeViewObjectKey,
  threeViewSource: role.threeViewSource,
  isCocreateEnabled: role.cocreateEnabled,
  isPrivate: role.isPrivate,
  requestId: null,
});

export const switches = ['isPrivate', 'isCocreateEnabled'] as const;

/**
 * The edited form, but with the role's present switches, except those that this edit has changed. They can also be changed
 * from lists and other devices, and a role that was made private there must stay so.
 */
export function withSwitchesOf(role: RoleForm, form: RoleForm, changed: readonly unknown[]): RoleForm {
  const kept = switches.filter((name) => !changed.includes(name)).map((name) => [name, role[name]]);
  return { ...form, ...Object.fromEntries(kept) };
}

/** URLs in a draft may have expired; those of the saved role are fresh. */
export function withFreshUrls(form: RoleForm, saved: RoleForm): RoleForm {
  const urls = new Map<string | null, string | null>([
    [saved.avatarObjectKey, saved.avatarUrl],
    [saved.threeViewObjectKey, saved.threeViewAsset],
    ...saved.mediaItems.flatMap((item) => [
      [item.objectKey, item.source] as const,
      [item.coverObjectKey, item.cover] as const,
    ]),
  ]);
  const urlOf = (url: string, key: string | null) =>
    (!isLocalFile(url) && key !== null && urls.get(key)) || url;
  return {
    ...form,
    avatarUrl: form.avatarUrl && urlOf(form.avatarUrl, form.avatarObjectKey),
    threeViewAsset: form.threeViewAsset && urlOf(form.threeViewAsset, form.threeViewObjectKey),
    mediaItems: form.mediaItems.map((item) => ({
      ...item,
      source: urlOf(item.source, item.objectKey),
      cover: urlOf(item.cover, item.coverObjectKey),
    })),
  };
}

/** Resolves to the form without lost files, and their number. */
export async function withoutLostFiles(
  content: JsonMap | undefined,
): Promise<readonly [RoleForm | undefined, number]> {
  if (!content) return [undefined, 0];
  const form = roleFormOf(content);
  let missing = 0;
  const ifFound = async (path: string | null) => {
    if (path === null || !isLocalFile(path) || (await fileExists(path))) return path;
    missing += 1;
    return null;
  };
  const mediaItems: MediaAsset[] = [];
  for (const item of form.mediaItems) {
    if (await ifFound(item.source)) mediaItems.push({ ...item, cover: (await ifFound(item.cover)) ?? '' });
  }
  const avatarUrl = await ifFound(form.avatarUrl);
  const threeViewAsset = await ifFound(form.threeViewAsset);
  return [{ ...form, mediaItems, avatarUrl, threeViewAsset }, missing];
}
