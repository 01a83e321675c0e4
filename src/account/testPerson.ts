import { container } from '../core/state.ts';
import { AuthRepository, type LoginResponse } from './authRepository.ts';
import { authControllerProvider } from './session/authController.ts';

/* For tests of what only members do: somebody signs in, as the app sees it. */

/** Somebody new, without a phone number. Answers their id. */
export async function signInNewPerson(): Promise<number> {
  await container.ready(authControllerProvider);
  const first = await AuthRepository.loginWithOAuth('QQ', `test:${crypto.randomUUID().slice(0, 8)}`);
  const { registerToken } = (first as { data: LoginResponse }).data;
  const login = await AuthRepository.completeRegisterV2(registerToken!);
  await container.controller(authControllerProvider).login((login as { data: LoginResponse }).data);
  return container.read(authControllerProvider).value!.user!.id;
}

export const newPhone = () => `138${String(Math.random()).slice(-8).padStart(8, '7')}`;

/** Whoever has the number, or somebody new. */
export async function signInByPhone(phone = newPhone()): Promise<void> {
  await container.ready(authControllerProvider);
  await AuthRepository.sendSms(phone, 'LOGIN');
  let login = await AuthRepository.loginMobile(phone, '123456');
  if (login.success && login.data.registerToken) {
    login = await AuthRepository.completeRegister(login.data.registerToken, '');
  }
  if (!login.success) throw new Error(login.message);
  await container.controller(authControllerProvider).login(login.data);
}
