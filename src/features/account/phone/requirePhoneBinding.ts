import { openLocation } from '../../../core/navigation.ts';
import { container } from '../../../core/state.ts';
import { authControllerProvider } from '../session/authController.ts';

/** Has the signed-in user bind a phone number, and answers whether there is one now. Guests pass. */
export async function requirePhoneBinding(): Promise<boolean> {
  const user = () => container.read(authControllerProvider).value?.user;
  if (user()?.hasBoundPhone === false) await openLocation('/bind-phone');
  return user()?.hasBoundPhone !== false;
}
