import { onDemand } from '../ui/onDemand.tsx';
import { route } from '../ui/route.tsx';
import { loginPage } from './pageLinks.ts';

const LoginPage = onDemand(async () => (await import('./login/LoginPage.tsx')).LoginPage);
const AccountDeletionIntroPage = onDemand(
  async () => (await import('./deletion/AccountDeletionIntroPage.tsx')).AccountDeletionIntroPage,
);
const AccountDeletionRiskPage = onDemand(
  async () => (await import('./deletion/AccountDeletionRiskPage.tsx')).AccountDeletionRiskPage,
);
const AccountSecurityPage = onDemand(
  async () => (await import('./security/AccountSecurityPage.tsx')).AccountSecurityPage,
);
const BindFailurePage = onDemand(
  async () => (await import('./security/BindFailurePage.tsx')).BindFailurePage,
);
const BindPhonePage = onDemand(async () => (await import('./phone/BindPhonePage.tsx')).BindPhonePage);
const IdentityVerificationPage = onDemand(
  async () => (await import('./phone/IdentityVerificationPage.tsx')).IdentityVerificationPage,
);

export const accountRoutes = [
  route(loginPage, LoginPage, {
    guests: true,
    read: (params) => ({ showBack: params.flag('show-back', true) }),
  }),
  route('/account-security', AccountSecurityPage),
  route('/bind-phone', BindPhonePage, {
    read: (params) => ({ rebindToken: params.optionalText('rebind-token') }),
  }),
  route('/bind-failure', BindFailurePage, {
    read: (params) => ({
      type: params.text('type'),
      nickname: params.text('nickname'),
      avatar: params.text('avatar'),
      name: params.text('name'),
      targetValue: params.text('target-value'),
    }),
  }),
  route('/account-deletion-intro', AccountDeletionIntroPage),
  route('/account-deletion-auth', IdentityVerificationPage, {
    read: (params) => ({ type: params.optionalText('type') }),
  }),
  route('/account-deletion-risk', AccountDeletionRiskPage, {
    read: (params) => ({ verificationToken: params.optionalText('verification-token') ?? '' }),
  }),
];
