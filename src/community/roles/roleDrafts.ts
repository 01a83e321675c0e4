import * as v from 'valibot';
import type { JsonMap } from '../../core/json.ts';
import { AppLogger } from '../../core/log.ts';
import { controllerProvider } from '../../core/state.ts';
import { flag, listOf, optionalText, text } from '../../data/schema.ts';
import { DraftListController } from '../draftList.ts';
import { Drafts, type SavedDraft } from '../drafts.ts';
import { mediaAssetSchema } from './roles.ts';

/* Unsaved roles, kept on this device. */

const formSchema = v.object({
  name: text,
  intro: text,
  setting: text,
  /** A URL, or the path of a file in the draft; the same goes for all pictures here. */
  avatarUrl: optionalText,
  /** The key in the service's file storage, once uploaded. */
  avatarObjectKey: optionalText,
  mediaItems: listOf(mediaAssetSchema),
  threeViewAsset: optionalText,
  threeViewObjectKey: optionalText,
  threeViewSource: mediaAssetSchema.entries.uploadSource,
  isCocreateEnabled: v.nullish(v.boolean(), true),
  isPrivate: flag,
  /** Sent with every attempt, so that a retry after a lost answer creates no second role. */
  requestId: optionalText,
});

export type RoleForm = Readonly<v.InferOutput<typeof formSchema>>;

/** Throws if the content isn't a role form. */
export const roleFormOf = (content: JsonMap | RoleForm): RoleForm => v.parse(formSchema, content);

export const emptyRoleForm = roleFormOf({ threeViewSource: 'upload' });

/** New roles. */
export const newRoleDrafts = new Drafts({
  savedBox: 'role_editor_draft_v3_new',
  workingBox: 'role_editor_draft_v3_new_open',
  folder: 'role_drafts/users/new',
  maxSaved: Infinity,
});

/** Unsaved edits by role id. They are never listed as drafts; the next tab picks them up. */
export const roleEditDrafts = new Drafts({
  savedBox: 'role_editor_draft_v3_role',
  workingBox: 'role_editor_draft_v3_role_open',
  folder: 'role_drafts/users/roles',
  maxSaved: Infinity,
});

class RoleDraftListController extends DraftListController {
  constructor() {
    super(newRoleDrafts, {
      tag: '角色草稿列表',
      name: 'RoleDraftListController',
      refreshFailure: '角色草稿读取失败，请重试',
    });
  }

  /** Includes drafts left behind by tabs that ended. */
  protected override async fetchPage() {
    for (const [draft, content] of await newRoleDrafts.takeUnfinished()) {
      try {
        await draft.save(content);
        await draft.close();
      } catch (error) {
        AppLogger.error('[角色草稿列表][RoleDraftListController] 整理草稿失败', error);
        await draft.leave().catch(() => undefined);
      }
    }
    return super.fetchPage();
  }
}

export const roleDraftListControllerProvider = controllerProvider(
  'roleDraftListControllerProvider',
  () => new RoleDraftListController(),
);

/** The title and cover of a draft in lists. */
export function summaryOf({ content }: SavedDraft) {
  const { name, mediaItems, threeViewAsset, avatarUrl } = roleFormOf(content);
  const [picture] = mediaItems.map((item) => (item.type === 'video' ? item.cover : item.source));
  return { title: name.trim() || '未命名角色', cover: picture || threeViewAsset || avatarUrl || '' };
}
