import { container } from '../../core/state.ts';
import { authControllerProvider } from '../session/authController.ts';
import { showBindPhoneDialog } from './BindPhoneDialog.tsx';

/** Asks the signed-in user to bind a phone number. Resolves to whether the caller may continue. Guests may. */
export async function requirePhoneBinding(): Promise<boolean> {
  const user = container.read(authControllerProvider).value?.user;
  return user?.hasBoundPhone !== false || showBindPhoneDialog();
}
