import { onDemand } from '../../ui/onDemand.tsx';
import { route } from '../../ui/route.tsx';

const TagPage = onDemand(async () => (await import('./TagPage.tsx')).TagPage);

export const feedRoutes = [
  route('/tag/:name', TagPage, {
    guests: true,
    read: (given) => ({ name: given.text('name'), tagId: given.optionalInteger('tag-id') }),
  }),
];
