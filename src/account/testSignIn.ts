import { container } from '../core/state.ts';
import { AuthRepository } from './authRepository.ts';
import { authControllerProvider } from './session/authController.ts';

export const newPhone = () => `138${String(Math.random()).slice(-8).padStart(8, '7')}`;

/** Has the whole app know somebody as signed in: who has the number, or somebody new. */
export async function signInByPhone(phone = newPhone()): Promise<void> {
  await AuthRepository.sendSms(phone, 'LOGIN');
  let login = await AuthRepository.loginMobile(phone, '123456');
  if (login.success && login.data.registerToken) {
    login = await AuthRepository.completeRegister(login.data.registerToken, '');
  }
  if (!login.success) throw new Error(login.message);
  await container.controller(authControllerProvider).login(login.data);
}
