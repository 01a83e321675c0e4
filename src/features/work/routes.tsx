import { workDetailPage } from '../../community/pageLinks.ts';
import { onDemand } from '../../ui/onDemand.tsx';
import { route } from '../../ui/route.tsx';

export const WorkDetailPage = onDemand(
  async () => (await import('./detail/WorkDetailPage.tsx')).WorkDetailPage,
);

export const workRoutes = [
  route(workDetailPage, WorkDetailPage, {
    guests: true,
    read: (params, preview) => ({
      id: params.text('id'),
      highlightCommentId: params.optionalInteger('highlight-comment-id'),
      highlightParentId: params.optionalInteger('highlight-parent-id'),
      preview,
    }),
  }),
];
