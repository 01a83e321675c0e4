import { useEffect, useEffectEvent, useState, type ComponentProps } from 'react';
import wordmark from '../../assets/wordmark.svg';
import { goHomeAndResume, popOrGoHome, RouterStartupGate } from '../../core/navigation.ts';
import { container } from '../../core/state.ts';
import type { ApiResult } from '../../data/repository.ts';
import { AppButton } from '../../ui/AppButton.tsx';
import { useSelected, useValue } from '../../ui/hooks.ts';
import { BackButton } from '../../ui/PageFrame.tsx';
import { useIsCovered, useLeaveGuard, usePage } from '../../ui/PageStackView.tsx';
import { adaptiveValue, useLayout } from '../../ui/theme.ts';
import { AgreementRow } from '../AgreementRow.tsx';
import { Form, FormField } from '../Form.tsx';
import { loginPage } from '../pageLinks.ts';
import { PhoneField, SmsCodeField } from '../phone/phoneFields.tsx';
import { authControllerProvider, isLoggedIn } from '../session/authController.ts';
import { checkPhone, loginControllerProvider } from './loginController.ts';
import { LoginMethodButtons, ProviderLoginRow } from './LoginMethodButtons.tsx';
import styles from './LoginPage.module.css';

const controller = () => container.controller(loginControllerProvider);

interface LoginPageProps {
  readonly showBack: boolean;
  /** For a login page inside another page. By default, the page closes itself. */
  readonly onLoginSuccess?: () => void;
}

/** Guests sign in or register here. Closes with `true` once signed in. */
export function LoginPage({ showBack, onLoginSuccess }: LoginPageProps) {
  const { loginStep, agreed, registration } = useValue(loginControllerProvider);
  const { isLandscape, isExpanded } = useLayout();
  useFinish(onLoginSuccess);
  useLeaveGuard(() => controller().stepBack());
  const back = () => {
    if (!controller().stepBack()) return;
    RouterStartupGate.takePendingLocation();
    popOrGoHome();
  };
  return (
    <main
      className={styles.page}
      data-look={isLandscape ? 'landscape' : isExpanded ? 'tablet' : 'phone'}
      aria-label="登录"
    >
      <div className={styles.scroller}>
        <div className={styles.picture} />
        <div className={styles.panel}>
          {isLandscape && (
            <header className={styles.title}>
              <img src={wordmark} alt="Zenvo" />
              登录发现更多惊喜创作
            </header>
          )}
          <div className={styles.card}>
            {loginStep === 'choosing' && (
              <LoginMethodButtons
                onPhone={() => controller().openPhoneLogin()}
                onSocial={(method) => controller().loginWithSocial(method)}
              />
            )}
            {loginStep === 'phoneLogin' && <PhoneLoginForm />}
            {loginStep === 'awaitingInviteCode' && <InvitationForm />}
            {loginStep === 'awaitingOAuthPhoneBinding' && <PhoneBindingForm />}
            <AgreementRow
              agreed={agreed}
              onChanged={(isAgreed) => controller().setAgreed(isAgreed)}
              terms="用户协议"
              privacy="隐私政策"
            />
          </div>
          {loginStep !== 'choosing' && (
            <ProviderLoginRow
              except={registration?.method}
              onSocial={(method) => controller().loginWithSocial(method)}
            />
          )}
        </div>
      </div>
      {(showBack || loginStep !== 'choosing') && (
        <div className={styles.back}>
          <BackButton onTap={back} />
        </div>
      )}
    </main>
  );
}

/** Finishes once the user is signed in, even from another tab, but not while a dialog covers the page. */
function useFinish(onLoginSuccess: (() => void) | undefined): void {
  const page = usePage();
  const isSignedIn = useSelected(authControllerProvider, isLoggedIn);
  const isCovered = useIsCovered();
  const finish = useEffectEvent(() => {
    if (onLoginSuccess) onLoginSuccess();
    else if (page.stack.entries[0] === page) goHomeAndResume();
    else loginPage.close(page, true);
  });
  useEffect(() => {
    if (isSignedIn && !isCovered) finish();
  }, [isSignedIn, isCovered]);
}

function PhoneLoginForm() {
  const { phone, showMobileInvitationCode } = useValue(loginControllerProvider);
  const [code, setCode] = useState('');
  const [invitationCode, setInvitationCode] = useState('');
  return (
    <Form>
      {showMobileInvitationCode && (
        <InvitationCodeField value={invitationCode} onChange={setInvitationCode} />
      )}
      <LoginPhoneCodeFields
        phone={phone}
        onPhoneChanged={(text) => controller().setPhone(text)}
        code={code}
        onCodeChanged={setCode}
        onSendCodeRequested={() => controller().sendLoginSms()}
      />
      <FormButton
        submits
        onTap={() => controller().loginWithSms(code, showMobileInvitationCode ? invitationCode : '')}
      >
        下一步
      </FormButton>
    </Form>
  );
}

function InvitationForm() {
  const [invitationCode, setInvitationCode] = useState('');
  return (
    <Form>
      <InvitationCodeField value={invitationCode} onChange={setInvitationCode} />
      <FormButton submits onTap={() => controller().registerWithInvitationCode(invitationCode)}>
        确认登录
      </FormButton>
    </Form>
  );
}

/** Offers new social accounts to bind a phone number. */
function PhoneBindingForm() {
  const { registration } = useValue(loginControllerProvider);
  const [phone, setPhone] = useState('');
  const [code, setCode] = useState('');
  const [invitationCode, setInvitationCode] = useState('');
  return (
    <Form>
      <p className={styles.reason}>绑定手机号后，才能发布、评论和使用AI</p>
      <InvitationCodeField
        value={invitationCode}
        onChange={setInvitationCode}
        disabled={registration?.isInvitationBound}
      />
      <LoginPhoneCodeFields
        phone={phone}
        onPhoneChanged={setPhone}
        code={code}
        onCodeChanged={setCode}
        onSendCodeRequested={() => controller().sendOAuthBindMobileSms(phone)}
      />
      <div className={styles.buttons}>
        <FormButton type="outline" onTap={() => controller().skipOAuthPhoneBinding(invitationCode)}>
          暂不绑定
        </FormButton>
        <FormButton
          submits
          enabled={phone !== '' && code !== ''}
          onTap={() => controller().bindOAuthMobile(phone, code, invitationCode)}
        >
          下一步
        </FormButton>
      </div>
    </Form>
  );
}

interface LoginPhoneCodeFieldsProps {
  readonly phone: string;
  readonly onPhoneChanged: (phone: string) => void;
  readonly code: string;
  readonly onCodeChanged: (code: string) => void;
  readonly onSendCodeRequested: () => Promise<ApiResult<unknown>> | undefined;
}

function LoginPhoneCodeFields(props: LoginPhoneCodeFieldsProps) {
  const { phone, onPhoneChanged, code, onCodeChanged, onSendCodeRequested } = props;
  return (
    <>
      <PhoneField value={phone} onChange={onPhoneChanged} onBlur={() => phone !== '' && checkPhone(phone)} />
      <SmsCodeField value={code} onChange={onCodeChanged} onSend={onSendCodeRequested} />
    </>
  );
}

interface InvitationCodeFieldProps {
  readonly value: string;
  readonly onChange: (value: string) => void;
  readonly disabled?: boolean | undefined;
}

function InvitationCodeField(props: InvitationCodeFieldProps) {
  const accept = (text: string) => text.replaceAll(/[^a-z\d]/gi, '').slice(0, 12);
  return (
    <FormField
      label="请输入邀请码（选填）"
      autoComplete="off"
      autoCapitalize="characters"
      accept={accept}
      {...props}
    />
  );
}

function FormButton(props: ComponentProps<typeof AppButton>) {
  return <AppButton height={adaptiveValue(useLayout(), 44, 50)} {...props} />;
}
