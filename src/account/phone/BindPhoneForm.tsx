import { useState, type ReactNode } from 'react';
import { AppLogger } from '../../core/log.ts';
import { Problem } from '../../core/problem.ts';
import { container } from '../../core/state.ts';
import { dataOf } from '../../data/repository.ts';
import { AppButton } from '../../ui/AppButton.tsx';
import { showOverlayToast } from '../../ui/notices.tsx';
import { submit } from '../../ui/submit.ts';
import { adaptiveValue, useLayout } from '../../ui/theme.ts';
import { AuthRepository, UserRepository } from '../authRepository.ts';
import { Form } from '../Form.tsx';
import { openBindFailure } from '../pageLinks.ts';
import { authBindingsControllerProvider } from '../security/authBindings.ts';
import { authControllerProvider } from '../session/authController.ts';
import { PhoneField, SmsCodeField } from './phoneFields.tsx';
import { isValidMobileNumber } from './phoneNumber.ts';

interface BindPhoneFormProps {
  /** When replacing a number, proves that the user owns the old one. */
  readonly rebindToken?: string | undefined;
  readonly isRebinding?: boolean;
  /** Anything else that keeps the user from continuing. */
  readonly problem?: string | undefined;
  readonly onBound: () => void;
  readonly children?: ReactNode;
}

/** Binds a phone number to the signed-in account. */
export function BindPhoneForm({
  rebindToken,
  isRebinding = false,
  problem,
  onBound,
  children,
}: BindPhoneFormProps) {
  const [phone, setPhone] = useState('');
  const [code, setCode] = useState('');

  const sendCode = () => {
    const wrong = phoneProblem(phone);
    if (wrong === undefined)
      return AuthRepository.sendSms(phone, isRebinding ? 'MOBILE_REBIND_NEW' : 'LOGIN');
    showOverlayToast(wrong);
    return undefined;
  };
  const confirm = async () => {
    const wrong = phoneProblem(phone) ?? codeProblem(code) ?? problem;
    if (wrong !== undefined) showOverlayToast(wrong);
    else if (await bindPhone(phone, code, rebindToken)) onBound();
  };
  return (
    <Form>
      <PhoneField value={phone} onChange={setPhone} />
      <SmsCodeField value={code} onChange={setCode} onSend={sendCode} canSend={phone !== ''} />
      <AppButton
        submits
        height={adaptiveValue(useLayout(), 44, 52)}
        enabled={phone !== '' && code !== ''}
        onTap={confirm}
      >
        确定
      </AppButton>
      {children}
    </Form>
  );
}

function phoneProblem(phone: string): string | undefined {
  if (phone === '') return '请输入手机号';
  return isValidMobileNumber(phone) ? undefined : '请输入正确的11位手机号';
}

function codeProblem(code: string): string | undefined {
  return code.length === 6 ? undefined : '请输入6位验证码';
}

/** Resolves to whether the number is bound now. If not, the user has been told why. */
async function bindPhone(phone: string, code: string, token: string | undefined): Promise<boolean> {
  const answer = await submit({ waiting: '绑定中...', problem: '绑定失败，请稍后重试' }, async () => {
    const result = dataOf(await UserRepository.bindMobile(phone, code, token));
    if (result.success || result.alreadyBound) return result;
    throw new Problem();
  });
  if (!answer) return false;
  const place = '[手机号绑定][BindPhoneForm.bindPhone]';
  if (!answer.success) {
    AppLogger.warning(`${place} 手机号已被其他账号绑定`);
    // The form stays open below, so that the user can try another number.
    void openBindFailure('phone', answer.boundAccount, phone);
    return false;
  }
  AppLogger.info(`${place} 手机号绑定成功`);
  // Update the user without a request. If it failed, we would ask for a phone number again.
  const auth = container.controller(authControllerProvider);
  const user = auth.state.value?.user;
  const maskedPhone = `${phone.slice(0, 3)}****${phone.slice(7)}`;
  if (user) await auth.updateUser({ ...user, hasBoundPhone: true, maskedPhone });
  container.invalidate(authBindingsControllerProvider);
  return true;
}
