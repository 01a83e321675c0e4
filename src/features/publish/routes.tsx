import type { LibraryRequest } from '../../media/studioPicks.ts';
import { onDemand } from '../../ui/onDemand.tsx';
import { route } from '../../ui/route.tsx';
import type { PickedPicture } from './editor.ts';

const LibrarySelectPage = onDemand(async () => (await import('./LibrarySelectPage.tsx')).LibrarySelectPage);
const PublishPage = onDemand(async () => (await import('./PublishPage.tsx')).PublishPage);
const CreationStatementPage = onDemand(
  async () => (await import('./CreationStatementPage.tsx')).CreationStatementPage,
);

export const publishRoutes = [
  route('/publish', PublishPage, {
    read: (given) => ({
      draftId: given.optionalInteger('draft-id')?.toString(),
      workId: given.optionalInteger('work-id'),
      items: given.extra as readonly PickedPicture[] | undefined,
    }),
  }),
  route('/publish/creation-statement', CreationStatementPage),
  route('/publish/library-select', LibrarySelectPage, {
    read: (given) => ({ request: given.extra as LibraryRequest | undefined }),
  }),
];
