import { openLocation } from '../../../core/navigation.ts';
import { showConfirmDialog } from '../../../ui/dialogs.tsx';

/** Begins to bind another phone number, for which the person first proves to have the one that is bound. */
export async function changePhone(): Promise<void> {
  const isSure = await showConfirmDialog({
    title: '更换绑定的手机号？',
    content: '一个账号30天内只能更换一次手机号',
    confirmText: '继续更换',
    cancelButtonType: 'light',
  });
  if (isSure) await openLocation('/account-deletion-auth?type=change_phone');
}
