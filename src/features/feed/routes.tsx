import { onDemand } from '../../ui/onDemand.tsx';
import { route } from '../../ui/route.tsx';

const TagPage = onDemand(async () => (await import('./TagPage.tsx')).TagPage);

export const feedRoutes = [
  route('/tag/:name', TagPage, {
    guests: true,
    read: (params) => ({ name: params.text('name'), tagId: params.optionalInteger('tag-id') }),
  }),
];
