import picture from '../../assets/dialog-agreement.svg';
import { AgreementLink } from '../../ui/AgreementLink.tsx';
import { AppButton } from '../../ui/AppButton.tsx';
import { showDialog, type DialogProps } from '../../ui/dialogs.tsx';
import styles from './LoginAgreementDialog.module.css';

/** Asks the user to accept the terms before signing in. Resolves to whether they do. */
export async function showLoginAgreementDialog(): Promise<boolean> {
  return (await showDialog(LoginAgreementDialog, { isDismissible: false })) === true;
}

function LoginAgreementDialog({ close }: DialogProps<boolean>) {
  return (
    <div className={styles.dialog}>
      <img src={picture} alt="" />
      <h2>用户协议及隐私条款</h2>
      <p>
        在您注册、登录或使用本服务前，为保障您的合法权益并了解我们提供的服务，请您查阅我们的
        <AgreementLink title="隐私政策" page="privacy_policy">
          Zenvo App 隐私政策
        </AgreementLink>
        及
        <AgreementLink title="用户协议" page="user_agreement">
          Zenvo App 用户协议
        </AgreementLink>
        。协议中约定了我们基于提供服务目的所必要采集的信息、使用限制及免责条款。在您确认同意协议条款后可使用平台提供服务。
      </p>
      <AppButton height={48} onTap={() => close(true)}>
        同意并进入
      </AppButton>
      <button className={styles.refuse} onClick={() => close(false)}>
        不同意
      </button>
    </div>
  );
}
