import { onDemand } from '../ui/onDemand.tsx';
import { route } from '../ui/route.tsx';
import { loginPage } from './pageLinks.ts';

export const LoginPage = onDemand(async () => (await import('./login/LoginPage.tsx')).LoginPage);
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
    read: (given) => ({ showBack: given.flag('show-back', true) }),
  }),
  route('/account-security', AccountSecurityPage),
  route('/bind-phone', BindPhonePage, {
    read: (given) => ({ rebindToken: given.optionalText('rebind-token') }),
  }),
  route('/bind-failure', BindFailurePage, {
    read: (given) => ({
      type: given.text('type'),
      nickname: given.text('nickname'),
      avatar: given.text('avatar'),
      name: given.text('name'),
      targetValue: given.text('target-value'),
    }),
  }),
  route('/account-deletion-intro', AccountDeletionIntroPage),
  route('/account-deletion-auth', IdentityVerificationPage, {
    read: (given) => ({ type: given.optionalText('type') }),
  }),
  route('/account-deletion-risk', AccountDeletionRiskPage, {
    read: (given) => ({ verificationToken: given.optionalText('verification-token') ?? '' }),
  }),
];
