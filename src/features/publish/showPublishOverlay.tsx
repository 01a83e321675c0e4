import { refuseDuringLogout, refuseIfRestricted, requireLogin } from '../../account/guards.ts';
import { showSheet } from '../../ui/dialogs.tsx';
import { codeLoader } from '../../ui/onDemand.tsx';
import { submit } from '../../ui/submit.ts';

const loadOverlay = codeLoader(async () => (await import('./PublishOverlay.tsx')).PublishOverlay);

export async function showPublishOverlay(): Promise<void> {
  if (refuseDuringLogout() || !(await requireLogin()) || refuseIfRestricted()) return;
  const problem = '网络连接失败，请检查网络设置';
  const PublishOverlay = await submit({ problem, isQuiet: true }, loadOverlay);
  if (!PublishOverlay) return;
  navigator.vibrate?.(8);
  await showSheet(<PublishOverlay />, {
    barrier: '#f7f7f7a6',
    blursBelow: true,
    motion: { kind: 'rise', in: 400, out: 300 },
  });
}
