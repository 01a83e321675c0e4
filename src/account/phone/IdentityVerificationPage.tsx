import { useState } from 'react';
import { AppLogger } from '../../core/log.ts';
import { openLocation, routeLocation } from '../../core/navigation.ts';
import { Problem } from '../../core/problem.ts';
import { dataOf, type ApiResult } from '../../data/repository.ts';
import { AppButton } from '../../ui/AppButton.tsx';
import { useSelected } from '../../ui/hooks.ts';
import { AppPageFrame } from '../../ui/PageFrame.tsx';
import { usePage } from '../../ui/PageStackView.tsx';
import { submit } from '../../ui/submit.ts';
import { adaptiveValue, useLayout } from '../../ui/theme.ts';
import { AuthRepository, UserRepository } from '../authRepository.ts';
import { Form } from '../Form.tsx';
import { findBinding } from '../security/authBindings.ts';
import { authControllerProvider } from '../session/authController.ts';
import styles from './IdentityVerificationPage.module.css';
import { SmsCodeField } from './phoneFields.tsx';
import { formatMaskedPhone, isValidMobileNumber } from './phoneNumber.ts';

/** Each purpose has its own SMS codes, and a next page that takes the token. */
interface Purpose {
  readonly send: () => Promise<ApiResult<unknown>>;
  /** Resolves to the token; null if the service didn't provide one. */
  readonly verify: (code: string) => Promise<ApiResult<string | null>>;
  readonly next: (token: string) => string;
}

const deletion: Purpose = {
  async send() {
    const result = await UserRepository.sendAccountDeletionSms();
    return result.success && !result.data.success ? notSent() : result;
  },
  async verify(code) {
    const result = await UserRepository.verifyAccountDeletionSms(code);
    return result.success ? { ...result, data: result.data.verificationToken } : result;
  },
  next: (token) => routeLocation('/account-deletion-risk', { 'verification-token': token }),
};

const phoneChange: Purpose = {
  async send() {
    const bindings = await UserRepository.getAuthBindings();
    if (!bindings.success) return bindings;
    const phone = boundNumber(bindings.data.items);
    return phone === undefined
      ? notSent('当前绑定手机号为空，发送失败')
      : AuthRepository.sendSms(phone, 'MOBILE_REBIND_OLD');
  },
  async verify(code) {
    const result = await UserRepository.verifyOldMobileCode(code);
    return result.success ? { ...result, data: result.data.success ? result.data.token : null } : result;
  },
  next: (token) => routeLocation('/bind-phone', { 'rebind-token': token }),
};

const notSent = (message = '') => ({ success: false, message, errorKind: 'business' }) as const;

/** The service may format it: "+86 138 0013 8000". */
function boundNumber(items: Parameters<typeof findBinding>[0]): string | undefined {
  const { identifier = '', name = '' } = findBinding(items, 'MOBILE') ?? {};
  return [identifier, name].map((text) => text.replaceAll(/\+86|\s/g, '')).find(isValidMobileNumber);
}

interface IdentityVerificationPageProps {
  /** "change_phone". By default, the verification is for deleting the account. */
  readonly type?: string | undefined;
}

/** Verifies by SMS that the user owns the bound phone number, then opens the page that needs the proof. */
export function IdentityVerificationPage({ type }: IdentityVerificationPageProps) {
  const page = usePage();
  const maskedPhone = useSelected(authControllerProvider, ({ value }) => value?.user?.maskedPhone);
  const [code, setCode] = useState('');
  const { send, verify, next } = type === 'change_phone' ? phoneChange : deletion;

  const confirm = async () => {
    const token = await submit({ waiting: '验证中...', problem: '验证失败，验证码不正确' }, async () => {
      const proof = dataOf(await verify(code));
      if (proof) return proof;
      throw new Problem('验证失败，未获取到有效凭证');
    });
    if (!token || !page.isOpen) return;
    AppLogger.info('[身份认证][IdentityVerificationPage.confirm] 验证码校验成功');
    page.close();
    void openLocation(next(token));
  };
  return (
    <AppPageFrame title="身份认证">
      <div className={styles.content}>
        <p>输入账号绑定手机接收的验证码进行验证</p>
        <b>{formatMaskedPhone(maskedPhone ?? '')}</b>
        <Form>
          <SmsCodeField value={code} onChange={setCode} onSend={send} />
          <AppButton
            submits
            height={adaptiveValue(useLayout(), 44, 52)}
            enabled={code.length === 6}
            onTap={confirm}
          >
            下一步
          </AppButton>
        </Form>
      </div>
    </AppPageFrame>
  );
}
