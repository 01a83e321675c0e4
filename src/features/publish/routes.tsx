import type { LibraryRequest } from '../../media/studioPicks.ts';
import { onDemand } from '../../ui/onDemand.tsx';
import { route } from '../../ui/route.tsx';

const LibrarySelectPage = onDemand(async () => (await import('./LibrarySelectPage.tsx')).LibrarySelectPage);

export const publishRoutes = [
  route('/publish/library-select', LibrarySelectPage, {
    read: (given) => ({ request: given.extra as LibraryRequest | undefined }),
  }),
];
