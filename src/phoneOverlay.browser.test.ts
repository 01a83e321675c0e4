import { expect, test } from 'vitest';
import { showPhoneOverlay } from '../host/phoneOverlay.ts';
import { container } from './core/state.ts';
import { SpUtil } from './core/storage.ts';
import { AuthRepository, UserRepository } from './account/authRepository.ts';
import { authControllerProvider } from './account/session/authController.ts';
import { signInNewPerson } from './account/testPerson.ts';
import './data/testService.ts';

const auth = container.controller(authControllerProvider);

/** The frame loads the whole page from its sources, three times. */
const patience = { timeout: 240_000 };

test(
  'the page over the drawing says whether a number is bound, and goes with the session',
  patience,
  async () => {
    SpUtil.set('is_first_run', false);
    await container.ready(authControllerProvider);
    expect(await showPhoneOverlay()).toBe('notBound');

    await signInNewPerson();
    const asked = showPhoneOverlay();
    const frame = [...document.querySelectorAll('iframe')].at(-1)!;
    await expect.poll(() => frame.contentDocument?.body.textContent, patience).toContain('手机号');
    await auth.logoutOnce();
    expect(await asked).toBe('notBound');

    await signInNewPerson();
    const mobile = `139${String(Date.now()).slice(-8)}`;
    await AuthRepository.sendSms(mobile, 'LOGIN');
    await UserRepository.bindMobile(mobile, '123456');
    await auth.refreshUserDeduped();
    expect(await showPhoneOverlay()).toBe('bound');
  },
);
