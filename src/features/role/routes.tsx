import type { MediaAsset, RoleListItem } from '../../community/roles/roles.ts';
import type { LinkedRole } from '../../community/works/post.ts';
import { onDemand } from '../../ui/onDemand.tsx';
import { route } from '../../ui/route.tsx';

const RoleDetailPage = onDemand(async () => (await import('./detail/RoleDetailPage.tsx')).RoleDetailPage);
const RoleEditorPage = onDemand(async () => (await import('./create/RoleEditorPage.tsx')).RoleEditorPage);
const RoleRankPage = onDemand(async () => (await import('./rank/RoleRankPage.tsx')).RoleRankPage);
const PublishRoleSelectionPage = onDemand(
  async () => (await import('./PublishRoleSelectionPage.tsx')).PublishRoleSelectionPage,
);

const RoleThreeViewGenerateSheet = onDemand(
  async () => (await import('./create/RoleThreeViewGenerateSheet.tsx')).RoleThreeViewGenerateSheet,
);

export const roleRoutes = [
  // Before '/role/:id', which would take their last part for one.
  route('/role/three-view-generate', RoleThreeViewGenerateSheet, {
    read: (given) => ({
      roleName: given.optionalText('role-name') ?? '',
      mediaItems: (given.extra as readonly MediaAsset[] | undefined) ?? [],
    }),
  }),
  route('/role/create', RoleEditorPage, {
    read: (given) => ({ draftId: given.optionalText('draft-id') }),
  }),
  route('/role/:id/edit', RoleEditorPage, { read: (given) => ({ roleId: given.text('id') }) }),
  route('/role/:id', RoleDetailPage, {
    guests: true,
    read: (given) => ({ id: given.text('id'), preview: given.extra as RoleListItem | undefined }),
  }),
  route('/role-rank', RoleRankPage, { guests: true }),
  route('/publish/role-select', PublishRoleSelectionPage, {
    read: (given) => ({
      workDraftId: given.optionalText('work-draft-id') ?? 'new',
      chosen: (given.extra as readonly LinkedRole[] | undefined) ?? [],
    }),
  }),
];
