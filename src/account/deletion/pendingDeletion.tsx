import { AppLogger } from '../../core/log.ts';
import { container } from '../../core/state.ts';
import { showConfirmDialog } from '../../ui/dialogs.tsx';
import { hideLoading, showLoading } from '../../ui/loading.tsx';
import { showOverlayToast } from '../../ui/notices.tsx';
import { isDeletionPending, UserRepository } from '../authRepository.ts';
import { currentUserIdProvider } from '../session/authController.ts';
import { endSession } from '../session/endSession.ts';

/** Whoever signs in while the account waits for its deletion has to say first whether it shall stay. */
export async function askAboutPendingDeletion(): Promise<void> {
  const owner = container.read(currentUserIdProvider);
  const hasLeft = () => container.read(currentUserIdProvider) !== owner;
  const result = await UserRepository.fetchAccountDeletionStatus();
  if (!result.success || !isDeletionPending(result.data) || hasLeft()) return;
  const isWithdrawn = await showConfirmDialog({
    titleView: (
      <>
        <span>当前账号已提交注销流程，</span>
        <span>将于{result.data.coolingPeriodEndsAt}注销完成</span>
      </>
    ),
    content: '请您悉知，点击“返回登录”后将回到登录页，您可登录其他账号；点击“撤回注销”后将终止注销流程。',
    confirmText: '撤回注销',
    cancelText: '返回登录',
    cancelButtonType: 'light',
    barrierDismissible: false,
    backDismissible: false,
  });
  if (hasLeft()) return;
  // At the service too: it takes whoever stays signed in for somebody who has come back.
  if (isWithdrawn === false) await endSession('logout', '/login');
  if (isWithdrawn) await withdraw();
}

async function withdraw(): Promise<void> {
  showLoading('正在撤回注销...');
  const result = await UserRepository.cancelAccountDeletion();
  hideLoading();
  if (result.success) {
    showOverlayToast('账号注销流程已终止，当前账号可正常使用');
    return;
  }
  AppLogger.warning(`[根页面][RootShell._checkAccountDeletionStatus] 撤回注销失败: ${result.message}`);
  showOverlayToast(result.message || '撤回注销失败，请重试');
  await askAboutPendingDeletion();
}
