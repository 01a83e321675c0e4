import {
  roleCreatePage,
  roleDetailPage,
  roleSelectionPage,
  threeViewPage,
} from '../../community/pageLinks.ts';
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
  // Before '/role/:id', which would match them too.
  route(threeViewPage, RoleThreeViewGenerateSheet, {
    read: (params, mediaItems = []) => ({ roleName: params.optionalText('role-name') ?? '', mediaItems }),
  }),
  route(roleCreatePage, RoleEditorPage, {
    read: (params) => ({ draftId: params.optionalText('draft-id') }),
  }),
  route('/role/:id/edit', RoleEditorPage, { read: (params) => ({ roleId: params.text('id') }) }),
  route(roleDetailPage, RoleDetailPage, {
    guests: true,
    read: (params, preview) => ({ id: params.text('id'), preview }),
  }),
  route('/role-rank', RoleRankPage, {
    guests: true,
    read: (params) => ({ period: params.optionalText('period') }),
  }),
  route(roleSelectionPage, PublishRoleSelectionPage, {
    read: (params, chosen = []) => ({ workDraftId: params.optionalText('work-draft-id') ?? 'new', chosen }),
  }),
];
