import { dataOf } from '../../data/repository.ts';
import { showConfirmDialog } from '../../ui/dialogs.tsx';
import { showOverlayToast } from '../../ui/notices.tsx';
import { submit } from '../../ui/submit.ts';
import { adaptiveValue, currentLayout } from '../../ui/theme.ts';
import { isDeletionPending, UserRepository } from '../authRepository.ts';
import { endSession } from '../session/endSession.ts';

/** After signing in to an account that is about to be deleted, the user must choose whether to keep it. */
export async function askAboutPendingDeletion(): Promise<void> {
  const result = await UserRepository.fetchAccountDeletionStatus();
  if (!result.success || !isDeletionPending(result.data)) return;
  const isWithdrawn = await showConfirmDialog({
    titleView: (
      <>
        <span>当前账号已提交注销流程，</span>
        <span>
          将于<span style={{ whiteSpace: 'nowrap' }}>{result.data.coolingPeriodEndsAt}</span>注销完成
        </span>
      </>
    ),
    content: '请您悉知，点击“返回登录”后将回到登录页，您可登录其他账号；点击“撤回注销”后将终止注销流程。',
    confirmText: '撤回注销',
    cancelText: '返回登录',
    cancelButtonType: 'light',
    // Fits the date on one line.
    maxWidth: adaptiveValue(currentLayout(), 300, 360),
    barrierDismissible: false,
    backDismissible: false,
  });
  // Tell the service too: it keeps the account of a user who stays signed in.
  if (isWithdrawn === false) await endSession('logout', '/login');
  if (isWithdrawn && !(await withdraw())) await askAboutPendingDeletion();
}

async function withdraw(): Promise<boolean | undefined> {
  return submit({ waiting: '正在撤回注销...', problem: '撤回注销失败，请重试' }, async () => {
    dataOf(await UserRepository.cancelAccountDeletion());
    showOverlayToast('账号注销流程已终止，当前账号可正常使用');
    return true;
  });
}
