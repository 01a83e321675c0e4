import { onDemand } from '../../ui/onDemand.tsx';
import { route } from '../../ui/route.tsx';

const AboutPage = onDemand(async () => (await import('./AboutPage.tsx')).AboutPage);
const AuthLogsPage = onDemand(async () => (await import('./AuthLogsPage.tsx')).AuthLogsPage);
const ReportPage = onDemand(async () => (await import('./ReportPage.tsx')).ReportPage);

export const settingsRoutes = [
  route('/about', AboutPage, { guests: true }),
  route('/auth-logs', AuthLogsPage),
  route('/report', ReportPage, {
    read: (given) => ({ targetId: given.text('target-id'), targetType: given.text('target-type') }),
  }),
];
