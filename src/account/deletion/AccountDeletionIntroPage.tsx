import { openLocation } from '../../core/navigation.ts';
import { Problem } from '../../core/problem.ts';
import { dataOf } from '../../data/repository.ts';
import { AppButton } from '../../ui/AppButton.tsx';
import { AppTopBar } from '../../ui/PageFrame.tsx';
import { announcementUrl } from '../../ui/pageLinks.ts';
import { usePage } from '../../ui/PageStackView.tsx';
import { submit } from '../../ui/submit.ts';
import { WebFrame } from '../../ui/WebViewPage.tsx';
import { UserRepository } from '../authRepository.ts';
import { findBinding } from '../security/authBindings.ts';
import styles from './deletion.module.css';

/** The first step of deleting an account: explains the consequences on a page from the service. */
export function AccountDeletionIntroPage() {
  const page = usePage();
  const confirm = async () => {
    const problem = '账号状态获取失败，请稍后重试';
    const phone = await submit({ waiting: '正在确认账号状态...', problem }, async () => {
      const { items } = dataOf(await UserRepository.getAuthBindings());
      const binding = findBinding(items, 'MOBILE');
      if (binding) return binding;
      throw new Problem('账号绑定信息异常，请稍后重试');
    });
    if (!phone || !page.isOpen) return;
    // Without a phone number, we can't verify the user by SMS.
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
