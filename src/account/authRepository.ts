import * as v from 'valibot';
import { asJsonMap } from '../core/json.ts';
import { ClientInstanceIdService } from '../core/instanceId.ts';
import { BaseRepository, parseDone, parseMap, type ApiResult, type Parser } from '../data/repository.ts';
import { flag, listOf, optionalText, text } from '../data/schema.ts';
import { emptyUser, parseUser, userSchema, type UserEntity } from '../data/user.ts';

/* All API calls about accounts and sessions. */

const me = '/api/v1/users/me';
const countryCode = '86';

export type SocialProvider = 'WECHAT' | 'QQ' | 'DOUYIN' | 'APPLE';

/** The purpose of an SMS code. */
type SmsScene = 'LOGIN' | 'MOBILE_REBIND_OLD' | 'MOBILE_REBIND_NEW';

const loginSchema = v.object({
  accessToken: text,
  refreshToken: text,
  user: v.nullish(userSchema, emptyUser),
  accessExpiresAt: optionalText,
  refreshExpiresAt: optionalText,
  /** The user is new. There are no tokens yet; the registration continues with `registerToken`. */
  needInvitation: flag,
  registerToken: optionalText,
});

export type LoginResponse = Readonly<v.InferOutput<typeof loginSchema>>;

/** The account that already has the phone number or social login that the user wants to bind. */
const boundAccountSchema = v.object({ nickname: text, avatar: text, name: text });

const bindSchema = v.object({
  success: flag,
  alreadyBound: flag,
  boundAccount: v.nullish(boundAccountSchema, null),
});

export type BindResult = Readonly<v.InferOutput<typeof bindSchema>>;

const bindingSchema = v.object({ bound: flag, identifier: text, identityType: text, name: text });

/** One way to sign in: "MOBILE" or a social provider. */
export type AuthBindingItem = Readonly<v.InferOutput<typeof bindingSchema>>;

const bindingsSchema = v.object({ items: listOf(bindingSchema) });

type AuthBindingsResponse = Readonly<v.InferOutput<typeof bindingsSchema>>;

const deletionSchema = v.object({
  status: optionalText,
  requestedAt: optionalText,
  coolingPeriodEndsAt: optionalText,
  canceledAt: optionalText,
  finalizedAt: optionalText,
});

type AccountDeletionEntity = Readonly<v.InferOutput<typeof deletionSchema>>;

/** The account will be deleted soon, but the user can still cancel. */
export const isDeletionPending = ({ status }: AccountDeletionEntity) => status?.toUpperCase() === 'PENDING';

const rebindSchema = v.object({ success: flag, token: optionalText });
const deletionSmsSchema = v.object({ success: flag, maskedPhone: optionalText });
const deletionTokenSchema = v.object({ verificationToken: optionalText, expiresAt: optionalText });

const parserOf =
  <T>(schema: v.GenericSchema<unknown, T>): Parser<T> =>
  (data) =>
    v.parse(schema, data);

const parseLogin = parserOf(loginSchema);
/** An empty answer means success. */
const parseBind: Parser<BindResult> = (data) => v.parse(bindSchema, data ?? { success: true });

class AuthCalls extends BaseRepository {
  loginMobile(mobile: string, code: string): Promise<ApiResult<LoginResponse>> {
    return this.#signIn('/api/v1/auth/login/mobile', {
      mobile,
      countryCode,
      code,
      token: '',
      accessToken: '',
    });
  }

  /** Signs in with the token that the provider's app has returned. */
  loginWithOAuth(provider: SocialProvider, token: string): Promise<ApiResult<LoginResponse>> {
    return this.#signIn('/api/v1/auth/login/oauth', { provider, token, name: '' });
  }

  /** Resolves to whether the number has an account. */
  checkMobileRegistration(mobile: string): Promise<ApiResult<boolean>> {
    return this.post('/api/v1/auth/mobile/registration/check', parseRegistered, { mobile, countryCode });
  }

  sendSms(mobile: string, scene: SmsScene): Promise<ApiResult<boolean>> {
    return this.post('/api/v1/auth/sms/send', parseDone, { mobile, countryCode, scene });
  }

  /** Completes a registration by phone. The invitation code may be empty. */
  completeRegister(registerToken: string, invitationCode: string): Promise<ApiResult<LoginResponse>> {
    return this.#signIn('/api/v1/auth/register/complete', { registerToken, invitationCode });
  }

  /**
   * Registration by social account takes three calls: this one, optionally `bindRegisterMobile`, and
   * `completeRegisterV2`.
   */
  bindRegisterInvitation(registerToken: string, invitationCode: string): Promise<ApiResult<BindResult>> {
    return this.post('/api/v1/auth/register/v2/bind-invitation', parseBind, {
      registerToken,
      invitationCode,
    });
  }

  bindRegisterMobile(registerToken: string, mobile: string, code: string): Promise<ApiResult<BindResult>> {
    return this.post('/api/v1/auth/register/v2/bind-mobile', parseBind, {
      code,
      mobile,
      registerToken,
      countryCode,
    });
  }

  completeRegisterV2(registerToken: string): Promise<ApiResult<LoginResponse>> {
    return this.#signIn('/api/v1/auth/register/v2/complete', { registerToken });
  }

  /** Exchanges the tokens for new ones. Call `AuthController.refreshTokenDeduped` instead. */
  refresh(refreshToken: string): Promise<ApiResult<LoginResponse>> {
    return this.#signIn('/api/v1/auth/refresh', { refreshToken });
  }

  /** Call `endSession` instead, which also signs out on this device. */
  async logout(refreshToken: string): Promise<ApiResult<boolean>> {
    const body = { refreshToken, deviceId: await deviceId() };
    return this.post('/api/v1/auth/logout', parseDone, body, { timeout: 5000 });
  }

  async #signIn(path: string, body: object): Promise<ApiResult<LoginResponse>> {
    return this.post(path, parseLogin, { ...body, deviceId: await deviceId() });
  }
}

/** Without a device id, the request itself fails with the right message. */
const deviceId = () => ClientInstanceIdService.getId().catch(() => '');

const parseRegistered: Parser<boolean> = (data) => {
  const { registered, isRegistered, is_registered } = parseMap(data);
  const answer = [registered, isRegistered, is_registered].find((value) => typeof value === 'boolean');
  if (answer === undefined) throw new TypeError('The reply does not say whether the number is registered');
  return answer;
};

export const AuthRepository = new AuthCalls();

interface ProfileChanges {
  readonly nickname?: string;
  readonly avatar?: string;
  readonly bio?: string;
  readonly zenvaId?: string;
}

const parseOwnUser: Parser<UserEntity> = (data) => parseUser(parseMap(data).user ?? data);

class UserCalls extends BaseRepository {
  fetchCurrentUser(): Promise<ApiResult<UserEntity>> {
    return this.get(me, (data) => {
      // Some fields may be next to the user instead of in it.
      const { user, ...rest } = parseMap(data);
      return parseUser({ ...asJsonMap(user), ...rest });
    });
  }

  /** The avatar is the URL of an uploaded picture. */
  updateProfile(changes: ProfileChanges): Promise<ApiResult<UserEntity>> {
    return this.post('/api/v1/users/profile', parseOwnUser, changes, { changes: 'profile' });
  }

  /** Takes the key of an uploaded picture. */
  saveProfileBackground(profileBackground: string): Promise<ApiResult<UserEntity>> {
    const changes = 'profile background';
    return this.post('/api/v1/users/profile-background', parseOwnUser, { profileBackground }, { changes });
  }

  getAuthBindings(): Promise<ApiResult<AuthBindingsResponse>> {
    return this.get(`${me}/auth-bindings`, parserOf(bindingsSchema));
  }

  /** To replace a bound number, pass the token from `verifyOldMobileCode`. */
  bindMobile(mobile: string, code: string, token = ''): Promise<ApiResult<BindResult>> {
    const body = { mobile, code, countryCode, ...(token && { token }) };
    return this.post(`${me}/bind-mobile`, parseBind, body);
  }

  bindWechat(token: string, force: boolean): Promise<ApiResult<BindResult>> {
    return this.#bindSocial('wechat', token, force);
  }

  bindQq(token: string, force: boolean): Promise<ApiResult<BindResult>> {
    return this.#bindSocial('qq', token, force);
  }

  bindDouyin(token: string, force: boolean): Promise<ApiResult<BindResult>> {
    return this.#bindSocial('douyin', token, force);
  }

  unbind(identityType: string): Promise<ApiResult<boolean>> {
    const parse: Parser<boolean> = (data) => data === null || asJsonMap(data)?.success === true;
    return this.post('/api/v1/auth/unbind', parse, { identityType });
  }

  /** Proves that the user owns the bound number, so that `bindMobile` can replace it. */
  verifyOldMobileCode(
    code: string,
  ): Promise<ApiResult<{ readonly success: boolean; readonly token: string | null }>> {
    return this.post(`${me}/mobile-rebind/verify-old-code`, parserOf(rebindSchema), { code });
  }

  sendAccountDeletionSms(): Promise<
    ApiResult<{ readonly success: boolean; readonly maskedPhone: string | null }>
  > {
    return this.post(`${me}/account-deletion/sms/send`, parserOf(deletionSmsSchema));
  }

  verifyAccountDeletionSms(
    code: string,
  ): Promise<ApiResult<{ readonly verificationToken: string | null; readonly expiresAt: string | null }>> {
    return this.post(`${me}/account-deletion/sms/verify`, parserOf(deletionTokenSchema), { code });
  }

  confirmAccountDeletion(verificationToken: string): Promise<ApiResult<AccountDeletionEntity>> {
    return this.post(`${me}/account-deletion/confirm`, parserOf(deletionSchema), { verificationToken });
  }

  fetchAccountDeletionStatus(): Promise<ApiResult<AccountDeletionEntity>> {
    return this.get(`${me}/account-deletion/status`, parserOf(deletionSchema));
  }

  cancelAccountDeletion(): Promise<ApiResult<boolean>> {
    return this.post(`${me}/account-deletion/cancel`, parseDone);
  }

  #bindSocial(name: string, token: string, force: boolean): Promise<ApiResult<BindResult>> {
    return this.post(`${me}/bind-${name}`, parseBind, { token, force, name: null });
  }
}

export const UserRepository = new UserCalls();
