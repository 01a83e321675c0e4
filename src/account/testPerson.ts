import { container } from '../core/state.ts';
import { AuthRepository, type LoginResponse } from './authRepository.ts';
import { authControllerProvider } from './session/authController.ts';

/* Signs users in for tests. */

/** Creates an account without a phone number and signs in. Resolves to the user's id. */
export async function signInNewPerson(): Promise<number> {
  await container.ready(authControllerProvider);
  const first = await AuthRepository.loginWithOAuth('QQ', `test:${crypto.randomUUID().slice(0, 8)}`);
  const { registerToken } = (first as { data: LoginResponse }).data;
  const login = await AuthRepository.completeRegisterV2(registerToken!);
  await container.controller(authControllerProvider).login((login as { data: LoginResponse }).data);
  return container.read(authControllerProvider).value!.user!.id;
}

export const newPhone = () => `138${String(Math.random()).slice(-8).padStart(8, '7')}`;

/** Signs in by phone, as a new user if the number has no account yet. */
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
