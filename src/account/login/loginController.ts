import { TrackingService } from '../../core/analytics.ts';
import { AppLogger } from '../../core/log.ts';
import { container, Controller, controllerProvider } from '../../core/state.ts';
import { SpUtil } from '../../core/storage.ts';
import type { ApiResult } from '../../data/repository.ts';
import { showOverlayToast } from '../../ui/notices.tsx';
import { dataOf, Refusal, submit } from '../../ui/submit.ts';
import { AuthRepository, type BindResult, type LoginResponse } from '../authRepository.ts';
import { guardRestrictedAccount } from '../guards.ts';
import { isValidMobileNumber } from '../phone/phoneNumber.ts';
import { authControllerProvider } from '../session/authController.ts';
import { socialApps } from '../socialLogin.ts';
import { showLoginAgreementDialog } from './LoginAgreementDialog.tsx';
import { loginMethods, type LoginMethod, type SocialLoginMethod } from './loginMethods.ts';

/** Somebody new, who has proved who they are. What is done of the registration isn't done again. */
interface Registration {
  readonly token: string;
  readonly method: LoginMethod;
  /** The number that signs in, or that has been bound to the social account. */
  readonly phone?: string;
  readonly isInvitationBound?: boolean;
}

interface LoginState {
  readonly loginStep: 'choosing' | 'phoneLogin' | 'awaitingInviteCode' | 'awaitingOAuthPhoneBinding';
  readonly agreed: boolean;
  /** What stands in the phone form. */
  readonly phone: string;
  /** The number is new, so that an invitation may count. */
  readonly showMobileInvitationCode: boolean;
  readonly registration?: Registration | undefined;
}

function checkBound(result: ApiResult<BindResult>, fallback: string): void {
  if (!dataOf(result, fallback).success) throw new Refusal(fallback);
}

/** Signs people in, and registers those who are new. The page follows the session, which tells of the success. */
class LoginController extends Controller<LoginState> {
  #isSubmitting = false;

  override build(): LoginState {
    return {
      loginStep: 'choosing',
      agreed: false,
      phone: SpUtil.getString('last_login_phone'),
      showMobileInvitationCode: false,
    };
  }

  setAgreed(agreed: boolean): void {
    this.#change({ agreed });
  }

  setPhone(phone: string): void {
    this.#change({ phone });
  }

  openPhoneLogin(): void {
    this.#change({ loginStep: 'phoneLogin' });
  }

  /**
   * Goes a step back, and answers whether that leads out of the page. A registration that isn't over is given up;
   * a submission on its way keeps the person here.
   */
  stepBack(): boolean {
    if (this.#isSubmitting) return false;
    const leadsOut = this.state.loginStep === 'choosing';
    this.#startOver();
    return leadsOut;
  }

  #startOver(): void {
    this.#change({ loginStep: 'choosing', registration: undefined });
  }

  loginWithSocial(method: SocialLoginMethod): Promise<void> {
    if (this.state.loginStep !== 'phoneLogin') this.#startOver();
    return this.#submit(() => this.#loginWithSocial(method), `${loginMethods[method].label}异常，请重试`);
  }

  async #loginWithSocial(method: SocialLoginMethod): Promise<void> {
    const provider = method.toUpperCase() as Uppercase<SocialLoginMethod>;
    const { authorize, notInstalled } = socialApps[provider];
    const answer = await authorize();
    if (answer.status === 'cancelled') return;
    if (answer.status !== 'success') {
      throw new Refusal(answer.status === 'failure' ? answer.message : notInstalled);
    }
    const result = await AuthRepository.loginWithOAuth(provider, answer.token);
    const login = dataOf(result, '第三方登录验证失败，请重试');
    if (login.needInvitation) {
      const registration = { token: registerTokenOf(login, '第三方登录数据异常，请重试'), method };
      this.#change({ loginStep: 'awaitingOAuthPhoneBinding', registration });
    } else await this.#enter(login, method);
  }

  /** Has a code sent to the number in the phone form; nothing where that can't be a number. */
  sendLoginSms(): Promise<ApiResult<boolean>> | undefined {
    const { phone } = this.state;
    if (!checkPhone(phone)) return undefined;
    // With the new code the person proves anew who they are.
    this.#change({ registration: undefined });
    void this.#checkMobileRegistration(phone);
    return AuthRepository.sendSms(phone, 'LOGIN');
  }

  async #checkMobileRegistration(phone: string): Promise<void> {
    const result = await AuthRepository.checkMobileRegistration(phone);
    if (this.state.phone !== phone) return;
    if (!result.success) {
      AppLogger.warning(
        `[登录][LoginController._checkMobileRegistrationStatus] 手机号注册状态查询失败，按不展示邀请码降级，错误码: ${result.code}`,
      );
    }
    this.#change({ showMobileInvitationCode: result.success && !result.data });
  }

  async loginWithSms(code: string, invitationCode: string): Promise<void> {
    const { phone } = this.state;
    if (!checkPhone(phone) || !checkCode(code)) return;
    await this.#submit(async () => {
      if (this.state.registration?.phone !== phone) {
        const login = dataOf(await AuthRepository.loginMobile(phone, code), '登录验证失败，请重试');
        if (!login.needInvitation) return this.#enter(login, 'phone', phone);
        const token = registerTokenOf(login, '登录数据异常，请重试');
        this.#change({ registration: { token, method: 'phone', phone } });
      }
      await this.#registerPhone(invitationCode);
    });
  }

  /** Ends the registration of a phone number for which nobody has asked for an invitation yet. */
  registerWithInvitationCode(invitationCode: string): Promise<void> {
    return this.#submit(() => this.#registerPhone(invitationCode));
  }

  async #registerPhone(invitationCode: string): Promise<void> {
    const { registration, showMobileInvitationCode } = this.state;
    const { token, phone } = registration!;
    const result = await AuthRepository.completeRegister(token, invitationCode);
    if (!result.success && !showMobileInvitationCode) this.#change({ loginStep: 'awaitingInviteCode' });
    await this.#enter(dataOf(result, '注册失败，请重试'), 'phone', phone);
  }

  /** Has a code sent to the number that a new social account shall get. */
  sendOAuthBindMobileSms(phone: string): Promise<ApiResult<boolean>> | undefined {
    return checkPhone(phone) ? AuthRepository.sendSms(phone, 'LOGIN') : undefined;
  }

  async bindOAuthMobile(phone: string, code: string, invitationCode: string): Promise<void> {
    if (!checkPhone(phone) || !checkCode(code)) return;
    await this.#submit(async () => {
      await this.#bindInvitation(invitationCode);
      const registration = this.state.registration!;
      if (registration.phone !== phone) {
        const result = await AuthRepository.bindRegisterMobile(registration.token, phone, code);
        checkBound(result, '绑定手机号失败，请稍后重试');
        this.#change({ registration: { ...registration, phone } });
      }
      await this.#completeRegistration();
    });
  }

  skipOAuthPhoneBinding(invitationCode: string): Promise<void> {
    return this.#submit(async () => {
      await this.#bindInvitation(invitationCode);
      await this.#completeRegistration({ withoutPhone: true });
    });
  }

  async #bindInvitation(invitationCode: string): Promise<void> {
    const registration = this.state.registration!;
    if (registration.isInvitationBound) return;
    const result = await AuthRepository.bindRegisterInvitation(registration.token, invitationCode);
    checkBound(result, '注册信息校验失败，请重试');
    this.#change({ registration: { ...registration, isInvitationBound: true } });
  }

  async #completeRegistration({ withoutPhone = false } = {}): Promise<void> {
    const { token, method, phone } = this.state.registration!;
    const result = await AuthRepository.completeRegisterV2(token);
    if (!result.success && result.errorKind === 'business') {
      // A number bound earlier, or the invitation, may have been taken since: neither counts any more.
      this.#change({ registration: { token, method } });
      if (withoutPhone) return this.#completeRegistration();
    }
    await this.#enter(dataOf(result, '完成注册失败，请重试'), method, phone);
  }

  async #enter(login: LoginResponse, method: LoginMethod, phone?: string): Promise<void> {
    if (!(await container.controller(authControllerProvider).login(login))) {
      throw new Refusal('登录状态已更新，请重试');
    }
    if (phone !== undefined) SpUtil.set('last_login_phone', phone);
    SpUtil.set('last_login_method', method);
    TrackingService.track(loginMethods[method].event);
    guardRestrictedAccount();
  }

  /** Runs one submission at a time, after the person has agreed to the terms. */
  async #submit(action: () => Promise<void>, problem = '登录异常，请重试'): Promise<void> {
    if (this.#isSubmitting) return;
    this.#isSubmitting = true;
    if (!this.state.agreed && (await showLoginAgreementDialog())) this.setAgreed(true);
    if (this.state.agreed) await submit({ problem }, action);
    this.#isSubmitting = false;
  }

  #change(change: Partial<LoginState>): void {
    this.state = { ...this.state, ...change };
  }
}

/** Without it nobody can register. */
function registerTokenOf({ registerToken }: LoginResponse, problem: string): string {
  if (registerToken) return registerToken;
  AppLogger.warning('[登录][LoginController] 新用户缺少注册临时凭证');
  throw new Refusal(problem);
}

/** Tells the person where it can’t be a phone number. */
export function checkPhone(phone: string): boolean {
  const isRight = isValidMobileNumber(phone);
  if (!isRight) showOverlayToast('请输入正确的手机号');
  return isRight;
}

function checkCode(code: string): boolean {
  if (code === '') showOverlayToast('请输入验证码');
  return code !== '';
}

/** Starts afresh each time the page opens. */
export const loginControllerProvider = controllerProvider(
  'loginControllerProvider',
  () => new LoginController(),
  { lifetime: 'watched' },
);
