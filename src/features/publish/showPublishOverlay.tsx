import { guardLogout, guardRestrictedAccount, requireLogin } from '../../account/guards.ts';
import { showSheet } from '../../ui/dialogs.tsx';

/** The way to drawing and publishing, from the button in the middle of the tab bar. */
export async function showPublishOverlay(): Promise<void> {
  if (guardLogout() || !(await requireLogin()) || guardRestrictedAccount()) return;
  const { PublishOverlay } = await import('./PublishOverlay.tsx');
  navigator.vibrate?.(8);
  await showSheet(<PublishOverlay />, {
    barrier: '#f7f7f7a6',
    blursBelow: true,
    motion: { kind: 'rise', in: 400, out: 300 },
  });
}
