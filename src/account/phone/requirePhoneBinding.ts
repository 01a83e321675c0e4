import { container } from '../../core/state.ts';
import { authControllerProvider } from '../session/authController.ts';
import { showBindPhoneDialog } from './BindPhoneDialog.tsx';

/** Has the signed-in user bind a phone number, and answers whether there is one now. Guests pass. */
export async function requirePhoneBinding(): Promise<boolean> {
  const user = container.read(authControllerProvider).value?.user;
  return user?.hasBoundPhone !== false || showBindPhoneDialog();
}
