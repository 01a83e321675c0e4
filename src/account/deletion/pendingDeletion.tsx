import { dataOf, loadUntilAnswered } from '../../data/repository.ts';
import { showConfirmDialog } from '../../ui/dialogs.tsx';
import { showOverlayToast } from '../../ui/notices.tsx';
import { submit } from '../../ui/submit.ts';
import { adaptiveValue, currentLayout } from '../../ui/theme.ts';
import { isDeletionPending, UserRepository } from '../authRepository.ts';
import { isLoggedIn } from '../session/authController.ts';
import { endSession } from '../session/endSession.ts';

/** Only the latest call goes on. */
let calls = 0;

/**
 * The user of an account that is about to be deleted must choose whether to keep it. Asks again until the service knows
 * the answer. `isWithdrawn`: it may know already that the account is kept.
 */
export async function askAboutPendingDeletion(isWithdrawn = false): Promise<void> {
  calls += 1;
  const call = calls;
  const result = await loadUntilAnswered(() => UserRepository.fetchAccountDeletionStatus());
  if (call !== calls || !result?.success) return;
  if (!isDeletionPending(result.data)) {
    if (isWithdrawn) showOverlayToast(withdrawnText);
    return;
  }
  const isKept = await showConfirmDialog({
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
  // Without an answer, other pages have replaced the dialog.
  const isHeard = isKept === undefined ? !isLoggedIn() : await (isKept ? withdraw() : leave());
  if (!isHeard) await askAboutPendingDeletion(isKept);
}

const withdrawnText = '账号注销流程已终止，当前账号可正常使用';

async function withdraw(): Promise<boolean | undefined> {
  return submit({ waiting: '正在撤回注销...', problem: '撤回注销失败，请重试' }, async () => {
    dataOf(await UserRepository.cancelAccountDeletion());
    showOverlayToast(withdrawnText);
    return true;
  });
}

/** The service keeps the account of a user who stays signed in, so it must hear of this. */
async function leave(): Promise<boolean | undefined> {
  const canHear = await submit({ problem: '网络连接失败，请检查网络设置' }, async () => {
    dataOf(await UserRepository.fetchAccountDeletionStatus());
    return true;
  });
  if (canHear) await endSession('logout', '/login');
  return canHear;
}
