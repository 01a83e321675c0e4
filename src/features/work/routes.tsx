import { workDetailPage } from '../../community/pageLinks.ts';
import { onDemand } from '../../ui/onDemand.tsx';
import { route } from '../../ui/route.tsx';

export const WorkDetailPage = onDemand(
  async () => (await import('./detail/WorkDetailPage.tsx')).WorkDetailPage,
);

export const workRoutes = [
  route(workDetailPage, WorkDetailPage, {
    guests: true,
    read: (given, preview) => ({
      id: given.text('id'),
      highlightCommentId: given.optionalInteger('highlight-comment-id'),
      highlightParentId: given.optionalInteger('highlight-parent-id'),
      preview,
    }),
  }),
];
