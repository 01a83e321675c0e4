import type { RoleListItem } from '../../community/roles/roles.ts';
import type { LinkedRole } from '../../community/works/post.ts';
import { onDemand } from '../../ui/onDemand.tsx';
import { route } from '../../ui/route.tsx';

const RoleDetailPage = onDemand(async () => (await import('./detail/RoleDetailPage.tsx')).RoleDetailPage);
const RoleRankPage = onDemand(async () => (await import('./rank/RoleRankPage.tsx')).RoleRankPage);
const PublishRoleSelectionPage = onDemand(
  async () => (await import('./PublishRoleSelectionPage.tsx')).PublishRoleSelectionPage,
);

export const roleRoutes = [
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
