import appleMark from '../src/assets/provider-apple.svg';
import douyinMark from '../src/assets/provider-douyin.svg';
import qqMark from '../src/assets/provider-qq.svg';
import wechatMark from '../src/assets/provider-wechat.svg';
import { HostError, type ChannelEnd } from '../src/core/host/channel.ts';
import type { AppleMethods, DouyinMethods, QqMethods, WechatMethods } from '../src/core/host/socialSdks.ts';
import { askForConsent, type SocialApp } from './consentSheet.ts';

// The local service accepts "test:NAME" as a user of that name.
const wechat: SocialApp = { label: '微信', mark: wechatMark, account: '小满' };
const qq: SocialApp = { label: 'QQ', mark: qqMark, account: '阿橘' };
const douyin: SocialApp = { label: '抖音', mark: douyinMark, account: '木木' };
const apple: SocialApp = { label: 'Apple', mark: appleMark, account: '青石' };

const tokenOf = ({ account }: SocialApp) => `test:${account}`;

/** Simulates the social apps: each has one account, and a sheet that asks for consent. */
export function answerSocialLogins(host: ChannelEnd): void {
  host.channel<object, WechatMethods>('zenva.art/wechat').answer({
    registerApp: () => true,
    isInstalled: () => true,
    // Browsers can't open other apps.
    openApp: () => undefined,
    authorize: async () =>
      (await askForConsent(wechat)) ? { errorCode: 0, code: tokenOf(wechat) } : { errorCode: -4 },
  });
  host.channel<object, QqMethods>('zenva.art/qq').answer({
    setPermissionGranted: () => undefined,
    registerApp: () => undefined,
    isInstalled: () => true,
    openApp: () => undefined,
    login: async () =>
      (await askForConsent(qq)) ? { ret: 0, openid: qq.account, access_token: tokenOf(qq) } : { ret: 2 },
  });
  host.channel<object, DouyinMethods>('art.zenva.canvas/douyin_auth').answer({
    initialize: () => true,
    isInstalled: () => true,
    authorize: async () =>
      (await askForConsent(douyin)) ? { status: 'success', code: tokenOf(douyin) } : { status: 'cancelled' },
  });
  host.channel<object, AppleMethods>('zenva.art/apple_sign_in').answer({
    getCredential: async () => {
      if (!(await askForConsent(apple))) throw new HostError('1001', 'The person has canceled');
      return { identityToken: tokenOf(apple) };
    },
  });
}
