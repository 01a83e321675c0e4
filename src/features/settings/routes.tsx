import { reportPage } from '../../community/pageLinks.ts';
import { onDemand } from '../../ui/onDemand.tsx';
import { route } from '../../ui/route.tsx';

const AboutPage = onDemand(async () => (await import('./AboutPage.tsx')).AboutPage);
const AuthLogsPage = onDemand(async () => (await import('./AuthLogsPage.tsx')).AuthLogsPage);
const BlacklistPage = onDemand(async () => (await import('./BlacklistPage.tsx')).BlacklistPage);
const FeedbackPage = onDemand(async () => (await import('./FeedbackPage.tsx')).FeedbackPage);
const InviteCodesPage = onDemand(async () => (await import('./invite/InviteCodesPage.tsx')).InviteCodesPage);
const InvitePage = onDemand(async () => (await import('./invite/InvitePage.tsx')).InvitePage);
const PrivacySettingsPage = onDemand(
  async () => (await import('./PrivacySettingsPage.tsx')).PrivacySettingsPage,
);
const UserInfoPage = onDemand(async () => (await import('./UserInfoPage.tsx')).UserInfoPage);
const ReportPage = onDemand(async () => (await import('./ReportPage.tsx')).ReportPage);

export const settingsRoutes = [
  route('/about', AboutPage, { guests: true }),
  route('/auth-logs', AuthLogsPage),
  route('/blacklist', BlacklistPage),
  route('/feedback', FeedbackPage, { guests: true }),
  route('/invite', InvitePage),
  route('/invite/codes', InviteCodesPage),
  route('/privacy-settings', PrivacySettingsPage),
  route('/user-info', UserInfoPage),
  route(reportPage, ReportPage, {
    read: (params) => ({ targetId: params.text('target-id'), targetType: params.text('target-type') }),
  }),
];
