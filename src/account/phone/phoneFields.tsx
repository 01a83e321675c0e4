import { useEffect, useRef, useState } from 'react';
import { dataOf, type ApiResult } from '../../data/repository.ts';
import { showOverlayToast } from '../../ui/notices.tsx';
import { submit } from '../../ui/submit.ts';
import { FormField } from '../Form.tsx';
import styles from './phoneFields.module.css';

interface FieldProps {
  readonly value: string;
  readonly onChange: (value: string) => void;
}

interface PhoneFieldProps extends FieldProps {
  readonly onBlur?: () => void;
}

export function PhoneField(props: PhoneFieldProps) {
  return (
    <FormField label="请输入手机号" type="tel" autoComplete="tel-national" accept={acceptPhone} {...props} />
  );
}

/** Pasted numbers often start with the country code. */
const acceptPhone = (text: string) =>
  text
    .replaceAll(/\D/g, '')
    .replace(/^86(?=1\d{10})/, '')
    .slice(0, 11);

/** The service doesn't send a new code earlier. */
const resendDelaySeconds = 60;

interface SmsCodeFieldProps extends FieldProps {
  /** Requests a code. If the form isn't ready for that, tells the user why and returns undefined. */
  readonly onSend: () => Promise<ApiResult<unknown>> | undefined;
  readonly canSend?: boolean;
}

/** A field for an SMS code, with a button that requests one. */
export function SmsCodeField({ onSend, canSend = true, ...field }: SmsCodeFieldProps) {
  const input = useRef<HTMLInputElement>(null);
  const [resendAt, setResendAt] = useState(0);
  const secondsLeft = useSecondsUntil(resendAt);

  const send = async () => {
    const sending = onSend();
    if (!sending) return;
    const isSent = await submit({ waiting: '发送中...', problem: '验证码发送失败，请重试' }, async () => {
      dataOf(await sending);
      return true;
    });
    if (!isSent || !input.current) return;
    setResendAt(Date.now() + resendDelaySeconds * 1000);
    showOverlayToast('验证码已发送');
  };
  useEffect(() => {
    if (resendAt > 0) input.current?.focus();
  }, [resendAt]);

  return (
    <FormField
      ref={input}
      label="请输入验证码"
      inputMode="numeric"
      autoComplete="one-time-code"
      accept={acceptCode}
      {...field}
    >
      <button
        type="button"
        className={styles.send}
        disabled={!canSend || secondsLeft > 0}
        onClick={() => void send()}
      >
        {secondsLeft > 0 ? `${secondsLeft}s后重发` : '获取验证码'}
      </button>
    </FormField>
  );
}

const acceptCode = (text: string) => text.replaceAll(/\D/g, '').slice(0, 6);

function useSecondsUntil(time: number): number {
  const [seconds, setSeconds] = useState(0);
  useEffect(() => {
    const count = () => {
      const left = Math.max(0, Math.ceil((time - Date.now()) / 1000));
      setSeconds(left);
      if (left === 0) clearInterval(timer);
    };
    const timer = setInterval(count, 1000);
    count();
    return () => clearInterval(timer);
  }, [time]);
  return seconds;
}
