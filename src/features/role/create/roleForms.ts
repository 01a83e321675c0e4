import { roleFormOf, type RoleForm } from '../../../community/roles/roleDrafts.ts';
import type { MediaAsset, RoleListItem } from '../../../community/roles/roles.ts';
import { fileExists, isLocalFile } from '../../../core/files.ts';
import type { JsonMap } from '../../../core/json.ts';

/* What the editor begins with. */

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

/** Addresses may count for some time only: what the service has comes with new ones. */
export function renewed(form: RoleForm, saved: RoleForm): RoleForm {
  const addresses = new Map<string | null, string | null>([
    [saved.avatarObjectKey, saved.avatarUrl],
    [saved.threeViewObjectKey, saved.threeViewAsset],
    ...saved.mediaItems.flatMap((item) => [
      [item.objectKey, item.source] as const,
      [item.coverObjectKey, item.cover] as const,
    ]),
  ]);
  const addressOf = (url: string, key: string | null) =>
    (!isLocalFile(url) && key !== null && addresses.get(key)) || url;
  return {
    ...form,
    avatarUrl: form.avatarUrl && addressOf(form.avatarUrl, form.avatarObjectKey),
    threeViewAsset: form.threeViewAsset && addressOf(form.threeViewAsset, form.threeViewObjectKey),
    mediaItems: form.mediaItems.map((item) => ({
      ...item,
      source: addressOf(item.source, item.objectKey),
      cover: addressOf(item.cover, item.coverObjectKey),
    })),
  };
}

/** A stored form without the files that are gone, and how many those are. */
export async function withoutLostFiles(
  content: JsonMap | undefined,
): Promise<readonly [RoleForm | undefined, number]> {
  if (!content) return [undefined, 0];
  const form = roleFormOf(content);
  let missing = 0;
  const ifThere = async (path: string | null) => {
    if (path === null || !isLocalFile(path) || (await fileExists(path))) return path;
    missing += 1;
    return null;
  };
  const mediaItems: MediaAsset[] = [];
  for (const item of form.mediaItems) {
    if (await ifThere(item.source)) mediaItems.push({ ...item, cover: (await ifThere(item.cover)) ?? '' });
  }
  const avatarUrl = await ifThere(form.avatarUrl);
  const threeViewAsset = await ifThere(form.threeViewAsset);
  return [{ ...form, mediaItems, avatarUrl, threeViewAsset }, missing];
}
