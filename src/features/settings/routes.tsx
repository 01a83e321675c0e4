import { onDemand } from '../../ui/onDemand.tsx';
import { route } from '../../ui/route.tsx';

const AboutPage = onDemand(async () => (await import('./AboutPage.tsx')).AboutPage);
const AuthLogsPage = onDemand(async () => (await import('./AuthLogsPage.tsx')).AuthLogsPage);

export const settingsRoutes = [
  route('/about', AboutPage, { guests: true }),
  route('/auth-logs', AuthLogsPage),
];
