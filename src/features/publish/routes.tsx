import { publishPage } from '../../community/pageLinks.ts';
import { librarySelectPage } from '../../media/studioPicks.ts';
import { onDemand } from '../../ui/onDemand.tsx';
import { route } from '../../ui/route.tsx';

const LibrarySelectPage = onDemand(async () => (await import('./LibrarySelectPage.tsx')).LibrarySelectPage);
const PublishPage = onDemand(async () => (await import('./PublishPage.tsx')).PublishPage);
const CreationStatementPage = onDemand(
  async () => (await import('./CreationStatementPage.tsx')).CreationStatementPage,
);

export const publishRoutes = [
  route(publishPage, PublishPage, {
    read: (params, items) => ({
      draftId: params.optionalInteger('draft-id')?.toString(),
      workId: params.optionalInteger('work-id'),
      items,
    }),
  }),
  route('/publish/creation-statement', CreationStatementPage),
  route(librarySelectPage, LibrarySelectPage, { read: (_, request) => ({ request }) }),
];
