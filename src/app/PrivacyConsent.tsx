import type { ReactNode } from 'react';
import { AgreementLink } from '../ui/AgreementLink.tsx';
import { AppButton } from '../ui/AppButton.tsx';
import { showDialog, type DialogProps } from '../ui/dialogs.tsx';
import { useLeaveGuard } from '../ui/PageStackView.tsx';
import { adaptiveValue, useLayout } from '../ui/theme.ts';
import styles from './PrivacyConsent.module.css';

/** Asks for consent, and once more after a refusal. Resolves to whether the user agreed. */
export async function showPrivacyConsentGate(): Promise<boolean> {
  const options = { isDismissible: false };
  return (
    (await showDialog(PrivacyConsentFirstStep, options)) === true ||
    (await showDialog(PrivacyConsentSecondStep, options)) === true
  );
}

function PrivacyConsentFirstStep({ close }: DialogProps<boolean>) {
  return (
    <PrivacyConsentDialog close={close} title="个人信息保护提示" agreeText="同意" refuseText="不同意">
      <p>
        欢迎使用Zenvo！
        <br />
        我们将通过
        <Agreements />
        ，帮助您了解我们提供的服务、个人信息处理方式以及您享有的权利。我们将严格按照相关法律法规要求，采取安全措施保护您的个人信息。
      </p>
      <p>点击“同意”表示您已阅读并同意上述协议及以下约定：</p>
      <ol>
        <li>为保障应用安全运行和账号安全，我们会按照隐私政策处理必要的设备、网络及安全日志信息。</li>
        <li>当您主动上传图片、拍摄素材或保存作品时，我们会根据具体功能申请相机或照片权限。</li>
        <li>我们仅会在您主动使用相关功能时申请必要权限，您可以在系统设置中管理授权。</li>
        <li>您可以依据隐私政策查询、更正、删除个人信息，或申请注销账号、投诉与申诉。</li>
      </ol>
    </PrivacyConsentDialog>
  );
}

function PrivacyConsentSecondStep({ close }: DialogProps<boolean>) {
  return (
    <PrivacyConsentDialog close={close} title="温馨提示" agreeText="同意并继续" refuseText="放弃使用">
      <p>
        如果您不同意
        <Agreements />
        ，我们将无法为您提供服务。
      </p>
      <p>您需要同意上述协议后才能使用Zenvo。我们将严格按照相关法律法规要求，保护您的个人信息和信息安全。</p>
    </PrivacyConsentDialog>
  );
}

interface PrivacyConsentDialogProps extends DialogProps<boolean> {
  readonly title: string;
  readonly agreeText: string;
  readonly refuseText: string;
  readonly children: ReactNode;
}

/** Only its buttons close it. */
function PrivacyConsentDialog({ close, title, agreeText, refuseText, children }: PrivacyConsentDialogProps) {
  const layout = useLayout();
  useLeaveGuard(() => false);
  return (
    <div className={styles.dialog}>
      <h2>{title}</h2>
      <div className={styles.text}>{children}</div>
      <AppButton height={adaptiveValue(layout, 48, 52)} onTap={() => close(true)}>
        {agreeText}
      </AppButton>
      <button className={styles.refuse} onClick={() => close(false)}>
        {refuseText}
      </button>
    </div>
  );
}

function Agreements() {
  return (
    <>
      <AgreementLink title="用户协议" page="user_agreement" />和
      <AgreementLink title="隐私政策" page="privacy_policy" />
    </>
  );
}
