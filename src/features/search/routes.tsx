import { onDemand } from '../../ui/onDemand.tsx';
import { route } from '../../ui/route.tsx';

const SearchPage = onDemand(async () => (await import('./SearchPage.tsx')).SearchPage);

export const searchRoutes = [
  route('/search', SearchPage, {
    guests: true,
    read: (params) => ({ keyword: params.optionalText('keyword') }),
  }),
];
