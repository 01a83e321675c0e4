import * as v from 'valibot';
import type { JsonMap } from '../../core/format.ts';
import { flag, listOf, optionalText, text } from '../../data/schema.ts';
import { Drafts } from '../drafts.ts';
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
  folder: 'role_drafts/new',
  most: Infinity,
});

/** Changes to roles that exist, by their ids. They are never put aside: what a tab leaves behind is found by the next. */
export const roleEditDrafts = new Drafts({
  savedBox: 'role_editor_draft_v3_role',
  workingBox: 'role_editor_draft_v3_role_open',
  folder: 'role_drafts/roles',
  most: Infinity,
});
