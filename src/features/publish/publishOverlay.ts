import { openPublishEditor } from '../../core/navigation.ts';
import { guardLogout, guardRestrictedAccount, requireLogin } from '../../account/guards.ts';

/** The way to publishing, from the button in the middle of the tab bar. */
export async function showPublishOverlay(): Promise<void> {
  if (guardLogout() || !(await requireLogin()) || guardRestrictedAccount()) return;
  await openPublishEditor();
}
