import * as v from 'valibot';
import { asJsonMap } from '../core/json.ts';
import { ClientInstanceIdService } from '../core/storage.ts';
import { BaseRepository, parseDone, parseMap, type ApiResult, type Parser } from '../data/repository.ts';
import { flag, listOf, optionalText, text } from '../data/schema.ts';
import { emptyUser, parseUser, userSchema, type UserEntity } from '../data/user.ts';

/* Every call to the service that makes, changes or ends an account or its session. */

const me = '/api/v1/users/me';
const countryCode = '86';

export type SocialProvider = 'WECHAT' | 'QQ' | 'DOUYIN' | 'APPLE';

/** What a text message's code is for. */
type SmsScene = 'LOGIN' | 'MOBILE_REBIND_OLD' | 'MOBILE_REBIND_NEW';

const loginSchema = v.object({
  accessToken: text,
  refreshToken: text,
  user: v.nullish(userSchema, emptyUser),
  accessExpiresAt: optionalText,
  refreshExpiresAt: optionalText,
  /** Somebody new: there are no tokens yet, and the registration goes on with `registerToken`. */
  needInvitation: flag,
  registerToken: optionalText,
});

export type LoginResponse = Readonly<v.InferOutput<typeof loginSchema>>;

/** Who holds already what somebody wants to bind. */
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

export type AccountDeletionEntity = Readonly<v.InferOutput<typeof deletionSchema>>;

/** Whether the account is about to be deleted, and can still be kept. */
export const isDeletionPending = ({ status }: AccountDeletionEntity) => status?.toUpperCase() === 'PENDING';

const rebindSchema = v.object({ success: flag, token: optionalText });
const deletionSmsSchema = v.object({ success: flag, maskedPhone: optionalText });
const deletionTokenSchema = v.object({ verificationToken: optionalText, expiresAt: optionalText });

const parserOf =
  <T>(schema: v.GenericSchema<unknown, T>): Parser<T> =>
  (data) =>
    v.parse(schema, data);

const parseLogin = parserOf(loginSchema);
/** A success that says nothing more is one. */
const parseBind: Parser<BindResult> = (data) => v.parse(bindSchema, data ?? { success: true });

class AuthCalls extends BaseRepository {
  /** Signs in with the code of a text message. */
  loginMobile(mobile: string, code: string): Promise<ApiResult<LoginResponse>> {
    return this.#signIn('/api/v1/auth/login/mobile', {
      mobile,
      countryCode,
      code,
      token: '',
      accessToken: '',
    });
  }

  /** Signs in with what the provider's app has answered. */
  loginWithOAuth(provider: SocialProvider, token: string): Promise<ApiResult<LoginResponse>> {
    return this.#signIn('/api/v1/auth/login/oauth', { provider, token, name: '' });
  }

  /** Whether the number has an account. */
  checkMobileRegistration(mobile: string): Promise<ApiResult<boolean>> {
    return this.post('/api/v1/auth/mobile/registration/check', parseRegistered, { mobile, countryCode });
  }

  sendSms(mobile: string, scene: SmsScene): Promise<ApiResult<boolean>> {
    return this.post('/api/v1/auth/sms/send', parseDone, { mobile, countryCode, scene });
  }

  /** Ends the registration of a phone number. The invitation code may be empty. */
  completeRegister(registerToken: string, invitationCode: string): Promise<ApiResult<LoginResponse>> {
    return this.#signIn('/api/v1/auth/register/complete', { registerToken, invitationCode });
  }

  /** The registration of a social account: the invitation, then a phone number if one is wanted, then its end. */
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

  /** New tokens for old ones. Only the session itself may call it: `AuthController.refreshTokenDeduped`. */
  refresh(refreshToken: string): Promise<ApiResult<LoginResponse>> {
    return this.#signIn('/api/v1/auth/refresh', { refreshToken });
  }

  /** Ends the session at the service: called by `endSession`. */
  async logout(refreshToken: string): Promise<ApiResult<boolean>> {
    const body = { refreshToken, deviceId: await deviceId() };
    return this.post('/api/v1/auth/logout', parseDone, body, { timeout: 5000 });
  }

  async #signIn(path: string, body: object): Promise<ApiResult<LoginResponse>> {
    return this.post(path, parseLogin, { ...body, deviceId: await deviceId() });
  }
}

/** Empty where there is none: the request then fails with the words for that. */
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
      // The flags of what is bound may stand beside the user.
      const { user, ...rest } = parseMap(data);
      return parseUser({ ...asJsonMap(user), ...rest });
    });
  }

  /** Only what is given changes; the avatar is the address of an uploaded picture. */
  updateProfile(changes: ProfileChanges): Promise<ApiResult<UserEntity>> {
    return this.post('/api/v1/users/profile', parseOwnUser, changes);
  }

  /** Takes the key of an uploaded picture. */
  saveProfileBackground(profileBackground: string): Promise<ApiResult<UserEntity>> {
    return this.post('/api/v1/users/profile-background', parseOwnUser, { profileBackground });
  }

  getAuthBindings(): Promise<ApiResult<AuthBindingsResponse>> {
    return this.get(`${me}/auth-bindings`, parserOf(bindingsSchema));
  }

  /** With the token of `verifyOldMobileCode` the number takes the place of the one that is bound. */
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

  /** Proves that the bound number is the caller's, for `bindMobile` to replace it. */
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
