import { onDemand } from '../../ui/onDemand.tsx';
import { route } from '../../ui/route.tsx';

const NotificationListPage = onDemand(
  async () => (await import('./NotificationListPage.tsx')).NotificationListPage,
);

export const messageRoutes = (['like', 'favorite', 'comment', 'follow'] as const).map((kind) =>
  route(`/message/${kind}`, NotificationListPage, { read: () => ({ kind }) }),
);
