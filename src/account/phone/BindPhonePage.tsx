import { useState } from 'react';
import { container } from '../../core/state.ts';
import { showOverlayToast } from '../../ui/notices.tsx';
import { AppPageFrame } from '../../ui/PageFrame.tsx';
import { usePage } from '../../ui/PageStackView.tsx';
import { authControllerProvider } from '../session/authController.ts';
import { BindPhoneForm } from './BindPhoneForm.tsx';
import styles from './BindPhonePage.module.css';

interface BindPhonePageProps {
  /** Proves that the user owns the number that is bound now. */
  readonly rebindToken?: string | undefined;
}

/** Binds a phone number or replaces the bound one. */
export function BindPhonePage({ rebindToken }: BindPhonePageProps) {
  const page = usePage();
  const [isRebinding] = useState(
    () => container.read(authControllerProvider).value?.user?.hasBoundPhone === true,
  );
  return (
    <AppPageFrame title={isRebinding ? '更换手机号' : '绑定新手机号'}>
      <div className={styles.form}>
        <BindPhoneForm
          isRebinding={isRebinding}
          rebindToken={rebindToken}
          problem={isRebinding && !rebindToken ? '请先完成旧手机号验证' : undefined}
          onBound={() => {
            showOverlayToast(isRebinding ? '更换成功' : '绑定成功');
            page.close(true);
          }}
        />
      </div>
    </AppPageFrame>
  );
}
