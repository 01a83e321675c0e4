import { container } from '../core/state.ts';
import '../data/testService.ts';
import { AuthRepository, type LoginResponse } from './authRepository.ts';
import { authControllerProvider } from './session/authController.ts';

/** For tests of what only members do: somebody new signs in, as the app sees it. Answers their id. */
export async function signInNewPerson(): Promise<number> {
  await container.ready(authControllerProvider);
  const first = await AuthRepository.loginWithOAuth('QQ', `test:${crypto.randomUUID().slice(0, 8)}`);
  const { registerToken } = (first as { data: LoginResponse }).data;
  const login = await AuthRepository.completeRegisterV2(registerToken!);
  await container.controller(authControllerProvider).login((login as { data: LoginResponse }).data);
  return container.read(authControllerProvider).value!.user!.id;
}
