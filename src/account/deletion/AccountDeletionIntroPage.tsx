import { AppLogger } from '../../core/log.ts';
import { announcementUrl, openLocation } from '../../core/navigation.ts';
import { AppButton } from '../../ui/AppButton.tsx';
import { hideLoading, showLoading } from '../../ui/loading.tsx';
import { showOverlayToast } from '../../ui/notices.tsx';
import { AppTopBar } from '../../ui/PageFrame.tsx';
import { usePage } from '../../ui/PageStackView.tsx';
import { WebFrame } from '../../ui/WebViewPage.tsx';
import { UserRepository } from '../authRepository.ts';
import { findBinding } from '../security/authBindings.ts';
import styles from './deletion.module.css';

/** The first step to the end of an account: what it means, in the service's own words. */
export function AccountDeletionIntroPage() {
  const page = usePage();
  const confirm = async () => {
    const place = '[账号注销][AccountDeletionIntroPage._handleConfirm]';
    showLoading('正在确认账号状态...');
    const result = await UserRepository.getAuthBindings();
    hideLoading();
    if (!page.isOpen) return;
    if (!result.success) {
      AppLogger.error(`${place} 账号状态获取失败`, result.message);
      showOverlayToast('账号状态获取失败，请稍后重试');
      return;
    }
    const phone = findBinding(result.data.items, 'MOBILE');
    if (!phone) {
      AppLogger.warning(`${place} 绑定信息缺少手机号记录，停止注销分流`);
      showOverlayToast('账号绑定信息异常，请稍后重试');
      return;
    }
    // Without a phone there is nobody to send a code to.
    void openLocation(phone.bound ? '/account-deletion-auth' : '/account-deletion-risk');
  };
  return (
    <div className={styles.intro}>
      <AppTopBar title="注销账号" />
      <WebFrame
        url={announcementUrl('account_deletion_protocol')}
        pageLabel="账号注销页/AccountDeletionIntroPage"
      />
      <footer className={styles.panel}>
        <AppButton onTap={confirm}>确认注销</AppButton>
        <AppButton type="light" onTap={() => page.close()}>
          我再想想
        </AppButton>
      </footer>
    </div>
  );
}
