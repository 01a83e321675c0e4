import { useState } from 'react';
import { MdClose } from 'react-icons/md';
import picture from '../../assets/dialog-bind-phone.svg';
import { showDialog, type DialogProps } from '../../ui/dialogs.tsx';
import { showOverlayToast } from '../../ui/notices.tsx';
import { AgreementRow } from '../AgreementRow.tsx';
import styles from './BindPhoneDialog.module.css';
import { BindPhoneForm } from './BindPhoneForm.tsx';

/** Resolves to whether a phone number is bound now. */
export async function showBindPhoneDialog(): Promise<boolean> {
  return (await showDialog(BindPhoneDialog, { isDismissible: false })) === true;
}

function BindPhoneDialog({ close }: DialogProps<boolean>) {
  const [agreed, setAgreed] = useState(false);
  return (
    <div className={styles.dialog}>
      <img src={picture} alt="" />
      <button className={styles.close} aria-label="关闭" onClick={() => close(false)}>
        <MdClose />
      </button>
      <h2>根据国家法律规定，必须绑定手机号才能继续</h2>
      <BindPhoneForm
        problem={agreed ? undefined : '请先阅读并同意服务协议和隐私协议'}
        onBound={() => {
          showOverlayToast('手机号绑定成功');
          close(true);
        }}
      >
        <AgreementRow agreed={agreed} onChanged={setAgreed} terms="服务协议" privacy="隐私协议" />
      </BindPhoneForm>
    </div>
  );
}
