/*
 * Moves role drafts out of the preferences into the stores for new roles and role edits.
 * `adoptOldRoleDrafts` needs a signed-in user. It claims the drafts without an account once, then
 * has `read` decide from each key whether the draft is this user's. `adopt` writes the content to
 * the store, with `bring` copying the files and renaming old fields. The old key and files are
 * deleted last, so a failed move can be tried again.
 */
import { currentUserIdProvider } from '../../account/session/authController.ts';
import { fileExists, isPlainName, removeFile, resolveStoredPath } from '../../core/files.ts';
import { asJsonMap, textOrEmpty, type JsonMap } from '../../core/json.ts';
import { AppLogger } from '../../core/log.ts';
import { container } from '../../core/state.ts';
import { preferences } from '../../core/storage.ts';
import type { OpenDraft } from '../drafts.ts';
import { newRoleDrafts, roleEditDrafts, roleFormOf } from './roleDrafts.ts';

/*
 * Earlier versions stored role drafts as preferences. The oldest ones name no account: they go to the first user who
 * signs in.
 */

const ownerKey = 'role_editor_draft_v3_legacy_claimed_user_id';

/**
 * `id` is the role's id if `isOfRole` is true, otherwise the id of a draft for a new role.
 */
interface OldDraft {
  readonly key: string;
  readonly id: string;
  readonly isOfRole: boolean;
}

function read(key: string, userId: number): OldDraft | undefined {
  // `role_editor_draft_v3_user_7_role_42` gives owner 7 and an edit of role 42. Drafts of other
  // owners are left for them.
  const [, owner, kind, id] = /^role_editor_draft_v3_user_(\d+)_(new|role)_(.+)$/.exec(key) ?? [];
  if (id !== undefined) {
    return Number(owner) === userId ? { key, id, isOfRole: kind === 'role' } : undefined;
  }
  if (preferences.getInt(ownerKey) !== userId) return undefined;
  // Must come before the pattern below, which would read this key as an edit of a role called
  // `new`.
  if (key === 'role_editor_draft_v1_new') return { key, id: 'legacy_new', isOfRole: false };
  // `v2_new_k3` is the new draft `k3`, and `v1_42` an edit of role 42. The claim's own key shares
  // the prefix but matches neither pattern, so it is never taken for a draft.
  const [, version, oldId] = /^role_editor_draft_(v2_new|v1)_(.+)$/.exec(key) ?? [];
  return oldId === undefined ? undefined : { key, id: oldId, isOfRole: version === 'v1' };
}

/** Moves old drafts to the current store. Unreadable ones stay where they are. */
export async function adoptOldRoleDrafts(): Promise<void> {
  const userId = container.read(currentUserIdProvider);
  if (userId === undefined) return;
  // Written once and never replaced, so later accounts can't take over these drafts.
  if (!preferences.has(ownerKey)) preferences.set(ownerKey, userId);
  for (const key of preferences.keys('role_editor_draft_')) {
    const old = read(key, userId);
    if (!old || !isPlainName(old.id)) continue;
    try {
      await adopt(old);
    } catch (error) {
      AppLogger.error(`[角色草稿][adoptOldRoleDrafts] 旧版草稿迁移失败，将保留旧数据 ${key}`, error);
    }
  }
}

async function adopt({ key, id, isOfRole }: OldDraft): Promise<void> {
  // Parsed before the draft is opened, so broken JSON leaves the store untouched.
  const content = JSON.parse(preferences.getString(key)) as JsonMap;
  const draft = await (isOfRole ? roleEditDrafts : newRoleDrafts).open(id);
  if (!draft) return;
  try {
    const [form, files] = await bring(content, draft);
    if (isOfRole) {
      // Changes written since then are newer.
      if (!(await draft.unfinished())) draft.write(form);
      await draft.flush();
    } else if (!(await newRoleDrafts.read(id))) await draft.save(form);
    // Reached once the content is stored. The key goes before the files: the other way round, an
    // interruption between the two would leave a draft whose pictures are gone.
    preferences.remove(key);
    for (const path of files) await removeFile(path);
  } finally {
    await draft.leave();
  }
}

/** Copies the draft's files. Returns the form with the new paths, and the old paths. */
async function bring(content: JsonMap, draft: OpenDraft) {
  const files: string[] = [];
  const keep = async (value: unknown) => {
    const stored = textOrEmpty(value);
    // Strings that are not local paths, such as web addresses, are kept as they are. Empty ones
    // become null.
    if (!stored.startsWith('/') && !stored.startsWith('role_drafts/')) return stored || null;
    // Cuts everything up to `/Documents/`, so `/old/Documents/role_drafts/a.jpg` becomes
    // `role_drafts/a.jpg` and is found even if the app's folder has moved.
    const path = resolveStoredPath(stored.replace(/^.*?\/Documents\//, ''));
    if (!(await fileExists(path))) return null;
    files.push(path);
    return draft.keepFile(path);
  };
  const items = listOf(content.mediaItems).map((item) => asJsonMap(item) ?? {});
  // Another old form with bare sources, used when there are no `mediaItems`. The index supplies
  // the id.
  const sources: readonly JsonMap[] = listOf(content.mediaAssets).map((source, index) => ({
    id: `legacy-image-${index}`,
    source,
  }));
  const mediaItems = [];
  for (const item of items.length > 0 ? items : sources) {
    const { thumbnailSource, thumbnailObjectKey, durationMs, type, ...rest }: JsonMap = item;
    const source = await keep(item.source);
    // Without a usable source the item is dropped, but the rest of the draft is kept.
    if (source === null) continue;
    mediaItems.push({
      ...rest,
      source,
      type: type === 'video' ? 'video' : 'image',
      cover: (await keep(thumbnailSource)) ?? '',
      coverObjectKey: thumbnailObjectKey,
      durationSeconds: Math.ceil(Number(durationMs ?? 0) / 1000),
    });
  }
  const avatarUrl = await keep(content.avatarUrl);
  const threeViewAsset = await keep(content.threeViewAsset);
  return [roleFormOf({ ...content, mediaItems, avatarUrl, threeViewAsset }), files] as const;
}

const listOf = (value: unknown): readonly unknown[] => (Array.isArray(value) ? value : []);
