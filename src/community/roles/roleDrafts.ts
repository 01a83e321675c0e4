import * as v from 'valibot';
import type { JsonMap } from '../../core/json.ts';
import { AppLogger } from '../../core/log.ts';
import { controllerProvider } from '../../core/state.ts';
import { flag, listOf, optionalText, text } from '../../data/schema.ts';
import { DraftListController } from '../draftList.ts';
import { Drafts, type SavedDraft } from '../drafts.ts';
import { mediaAssetSchema } from './roles.ts';

/* What people have told of a role and not saved yet, on this device. */

const formSchema = v.object({
  name: text,
  /** One line about the role. */
  intro: text,
  setting: text,
  /** An address, or the path of a file of the draft; so are all pictures here. */
  avatarUrl: optionalText,
  /** How the storage names the picture; nothing while it isn't there. */
  avatarObjectKey: optionalText,
  mediaItems: listOf(mediaAssetSchema),
  threeViewAsset: optionalText,
  threeViewObjectKey: optionalText,
  threeViewSource: mediaAssetSchema.entries.uploadSource,
  isCocreateEnabled: v.nullish(v.boolean(), true),
  isPrivate: flag,
  /** Names the attempt to create the role, so that a lost answer makes no second one. */
  requestId: optionalText,
});

/** What a role is made of. */
export type RoleForm = Readonly<v.InferOutput<typeof formSchema>>;

/** Takes the form out of whatever holds it. Fails where it isn't one. */
export const roleFormOf = (content: JsonMap | RoleForm): RoleForm => v.parse(formSchema, content);

export const emptyRoleForm = roleFormOf({ threeViewSource: 'upload' });

/** Roles that don't exist yet. */
export const newRoleDrafts = new Drafts({
  savedBox: 'role_editor_draft_v3_new',
  workingBox: 'role_editor_draft_v3_new_open',
  folder: 'role_drafts/users/new',
  most: Infinity,
});

/** Changes to roles that exist, by their ids. They are never put aside: what a tab leaves behind is found by the next. */
export const roleEditDrafts = new Drafts({
  savedBox: 'role_editor_draft_v3_role',
  workingBox: 'role_editor_draft_v3_role_open',
  folder: 'role_drafts/users/roles',
  most: Infinity,
});

class RoleDraftListController extends DraftListController {
  constructor() {
    super(newRoleDrafts, {
      tag: '角色草稿列表',
      name: 'RoleDraftListController',
      refreshFailure: '角色草稿读取失败，请重试',
    });
  }

  /** What a tab has left behind when it ended is among them. */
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

/** What stands for a draft in lists. */
export function summaryOf({ content }: SavedDraft) {
  const { name, mediaItems, threeViewAsset, avatarUrl } = roleFormOf(content);
  const [picture] = mediaItems.map((item) => (item.type === 'video' ? item.cover : item.source));
  return { title: name.trim() || '未命名角色', cover: picture || threeViewAsset || avatarUrl || '' };
}
