import { expect, test } from 'vitest';
import { showPhoneOverlay } from '../host/phoneOverlay.ts';
import { container } from './core/state.ts';
import { SpUtil } from './core/storage.ts';
import './data/testService.ts';
import { AuthRepository, UserRepository, type LoginResponse } from './account/authRepository.ts';
import { authControllerProvider } from './account/session/authController.ts';

const auth = container.controller(authControllerProvider);

async function signIn(): Promise<void> {
  const first = await AuthRepository.loginWithOAuth('QQ', `test:${crypto.randomUUID().slice(0, 8)}`);
  const { registerToken } = (first as { data: LoginResponse }).data;
  const login = await AuthRepository.completeRegisterV2(registerToken!);
  await auth.login((login as { data: LoginResponse }).data);
}

test(
  'the page over the drawing says whether a number is bound, and goes with the session',
  { timeout: 60_000 },
  async () => {
    SpUtil.set('is_first_run', false);
    await container.ready(authControllerProvider);
    expect(await showPhoneOverlay()).toBe('notBound');

    await signIn();
    const asked = showPhoneOverlay();
    const frame = [...document.querySelectorAll('iframe')].at(-1)!;
    await expect.poll(() => frame.contentDocument?.body.textContent, { timeout: 20_000 }).toContain('手机号');
    await auth.logoutOnce();
    expect(await asked).toBe('notBound');

    await signIn();
    const mobile = `139${String(Date.now()).slice(-8)}`;
    await AuthRepository.sendSms(mobile, 'LOGIN');
    await UserRepository.bindMobile(mobile, '123456');
    await auth.refreshUserDeduped();
    expect(await showPhoneOverlay()).toBe('bound');
  },
);
