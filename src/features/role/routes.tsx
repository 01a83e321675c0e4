import { onDemand } from '../../ui/onDemand.tsx';
import { route } from '../../ui/route.tsx';

const RoleDetailPage = onDemand(async () => (await import('./detail/RoleDetailPage.tsx')).RoleDetailPage);

export const roleRoutes = [
  route('/role/:id', RoleDetailPage, { guests: true, read: (given) => ({ id: given.text('id') }) }),
];
