import { expect, test } from 'vitest';
import type { Ending } from '../host/phoneOverlay.ts';
import { container } from './core/state.ts';
import { preferences } from './core/storage.ts';
import { AuthRepository, UserRepository } from './account/authRepository.ts';
import { authControllerProvider } from './account/session/authController.ts';
import { signInNewPerson } from './account/testPerson.ts';
import './data/testService.ts';

const auth = container.controller(authControllerProvider);

/** The frame loads the whole page three times, unbundled. */
const patience = { timeout: 240_000 };

/** Shows the overlay on top of this page, like a host does, until it replies. */
function showPhoneOverlay(): Promise<Ending> {
  const frame = document.createElement('iframe');
  frame.src = '/bind-phone.html';
  frame.style.cssText = 'position: fixed; inset: 0; width: 100%; height: 100%';
  return new Promise((resolve) => {
    const hear = ({ source, data }: MessageEvent<Ending>) => {
      if (source !== frame.contentWindow) return;
      removeEventListener('message', hear);
      frame.remove();
      resolve(data);
    };
    addEventListener('message', hear);
    document.body.append(frame);
  });
}

test(
  'the overlay replies whether a phone number is bound, and closes when the session ends',
  patience,
  async () => {
    preferences.set('is_first_run', false);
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
