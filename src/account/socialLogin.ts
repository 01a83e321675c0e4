import { HostError, missingHandler, noAnswer } from '../core/host/channel.ts';
import { AppLogger } from '../core/log.ts';
import { settings } from '../core/settings.ts';
import { apple, douyin, qq, wechat } from '../core/host/socialSdks.ts';
import { asyncProvider } from '../core/state.ts';
import { preferences } from '../core/storage.ts';
import type { SocialProvider } from './authRepository.ts';

/** The result of asking for consent in another app. The token is for the service. */
type SocialAuthResult =
  | { readonly status: 'success'; readonly token: string }
  | { readonly status: 'notInstalled' | 'cancelled' }
  | { readonly status: 'failure'; readonly message: string };

interface SocialLoginAvailability {
  readonly wechatInstalled: boolean;
  readonly qqInstalled: boolean;
  readonly douyinInstalled: boolean;
  readonly appleInstalled: boolean;
}

export const noSocialLogins: SocialLoginAvailability = {
  wechatInstalled: false,
  qqInstalled: false,
  douyinInstalled: false,
  appleInstalled: false,
};

/** If users take longer in the other app, we assume that they have given up. */
const authorization = { timeout: 60_000 };

const cancelled = { status: 'cancelled' } as const;
const success = (token: string) => ({ status: 'success', token }) as const;
const failure = (message: string) => ({ status: 'failure', message }) as const;

const appLink = (path: string) => new URL(path, settings.stagingApiBaseUrl).href;

let isDouyinReady = false;

/** Talks to the social apps' login SDKs. */
export const SocialLoginService = {
  async initWechat(): Promise<void> {
    const identity = { appId: settings.wechatAppId, universalLink: appLink('/app/') };
    if (await wechat.call('registerApp', identity)) return;
    AppLogger.error('SocialLoginService.initWechat: registerApi 失败，请检查 AppID/Universal Link/签名');
  },

  async initQq(): Promise<void> {
    await qq.call('setPermissionGranted', preferences.getBool('has_agreed_privacy'));
    const universalLink = appLink(`/qq_conn/${settings.qqAppId}/`);
    await qq.call('registerApp', { appId: settings.qqAppId, universalLink });
  },

  /** Does nothing once it has succeeded. */
  async initDouyin(): Promise<void> {
    if (isDouyinReady) return;
    const universalLink = appLink('/app/');
    const options = { clientKey: settings.douyinClientKey, universalLink, scopes: ['user_info'] };
    try {
      isDouyinReady = await douyin.call('initialize', options);
      AppLogger.info(`[抖音授权][DouyinAuthBridge.initialize] 原生SDK初始化结果: ${isDouyinReady}`);
    } catch (error) {
      AppLogger.warning(`[抖音授权][DouyinAuthBridge.initialize] 原生SDK初始化失败: ${String(error)}`);
    }
    if (!isDouyinReady) AppLogger.warning('[社交登录][SocialLoginService.initDouyin] 抖音SDK初始化未完成');
  },

  /** Must not call an SDK before the user has accepted the privacy terms. */
  async getAvailability(): Promise<SocialLoginAvailability> {
    const place = '[社交登录][SocialLoginService.getAvailability]';
    if (!preferences.getBool('has_agreed_privacy')) {
      AppLogger.info(`${place} 用户尚未同意隐私政策，跳过安装状态查询`);
      return noSocialLogins;
    }
    const [wechatInstalled, qqInstalled, douyinInstalled] = await Promise.all([
      checkInstalled('微信', wechat.call('isInstalled')),
      checkInstalled('QQ', qq.call('isInstalled')),
      checkInstalled('抖音', douyin.call('isInstalled')),
    ]);
    AppLogger.info(
      `${place} 安装状态查询完成: 微信=${wechatInstalled}, QQ=${qqInstalled}, 抖音或极速版=${douyinInstalled}`,
    );
    // Built into Apple's devices.
    const appleInstalled = navigator.vendor.startsWith('Apple');
    return { wechatInstalled, qqInstalled, douyinInstalled, appleInstalled };
  },

  async authorizeWechat(): Promise<SocialAuthResult> {
    if (!(await wechat.call('isInstalled'))) return { status: 'notInstalled' };
    const request = { scope: 'snsapi_userinfo', state: 'wechat_login', nonAutomatic: false } as const;
    const response = await orNothing(wechat.call('authorize', request, authorization));
    if (!response || response.errorCode === -4) return cancelled;
    return response.errorCode === 0 && response.code
      ? success(response.code)
      : failure(response.errorText || '微信授权失败，请重试');
  },

  async authorizeQq(): Promise<SocialAuthResult> {
    if (!(await qq.call('isInstalled'))) return { status: 'notInstalled' };
    const response = await orNothing(qq.call('login', ['get_user_info'], authorization));
    if (!response || response.ret === 2) return cancelled;
    return response.ret === 0 && response.openid !== undefined
      ? success(response.access_token ?? '')
      : failure(response.msg ?? 'QQ 登录失败，请重试');
  },

  async authorizeDouyin(): Promise<SocialAuthResult> {
    if (!isDouyinReady) return failure('抖音登录尚未初始化，请稍后重试');
    const fallback = '抖音授权失败，请重试';
    try {
      const { status, code, message } = await douyin.call('authorize', undefined, { timeout: Infinity });
      if (status === 'success') return code ? success(code) : failure('抖音授权结果异常，请重试');
      if (status === 'cancelled' || status === 'notInstalled') return { status };
      return failure(message ?? fallback);
    } catch (error) {
      AppLogger.warning(`[抖音授权][DouyinAuthBridge.authorize] 原生授权调用失败: ${String(error)}`);
      const isMissing = error instanceof HostError && error.code === missingHandler;
      return failure(isMissing ? '当前版本暂不支持抖音登录' : fallback);
    }
  },

  async authorizeApple(): Promise<SocialAuthResult> {
    try {
      const credential = await orNothing(apple.call('getCredential', ['email', 'fullName'], authorization));
      return credential ? success(credential.identityToken) : cancelled;
    } catch (error) {
      if (/cancel/i.test(String(error))) return cancelled;
      AppLogger.warning(`[登录][LoginController.loginWithApple] 苹果登录异常: ${String(error)}`);
      return failure('苹果登录异常，请重试');
    }
  },
};

interface SocialApp {
  readonly authorize: () => Promise<SocialAuthResult>;
  /** The message for users who don't have the app. */
  readonly notInstalled: string;
}

export const socialApps: Readonly<Record<SocialProvider, SocialApp>> = {
  WECHAT: {
    authorize: () => SocialLoginService.authorizeWechat(),
    notInstalled: '未检测到微信 App，请先安装微信',
  },
  QQ: {
    authorize: () => SocialLoginService.authorizeQq(),
    notInstalled: '未检测到 QQ App，请先安装 QQ',
  },
  DOUYIN: {
    authorize: () => SocialLoginService.authorizeDouyin(),
    notInstalled: '未检测到抖音 App，请先安装抖音或抖音极速版',
  },
  APPLE: {
    authorize: () => SocialLoginService.authorizeApple(),
    notInstalled: '苹果登录异常，请重试',
  },
};

export const socialLoginAvailabilityProvider = asyncProvider(
  'socialLoginAvailabilityProvider',
  () => SocialLoginService.getAvailability(),
  { lifetime: 'watched' },
);

async function checkInstalled(label: string, check: Promise<boolean>): Promise<boolean> {
  try {
    return await check;
  } catch (error) {
    AppLogger.warning(
      `[社交登录][SocialLoginService._checkInstalled] ${label}安装状态查询失败: ${String(error)}`,
    );
    return false;
  }
}

/** Undefined after a timeout. */
async function orNothing<T>(answer: Promise<T>): Promise<T | undefined> {
  try {
    return await answer;
  } catch (error) {
    if (error instanceof HostError && error.code === noAnswer) return undefined;
    throw error;
  }
}
