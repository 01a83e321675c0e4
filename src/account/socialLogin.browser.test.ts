import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { app, ChannelEnd, HostError } from '../core/host/channel.ts';
import type { AppleMethods, DouyinMethods, QqMethods, WechatMethods } from '../core/host/socialSdks.ts';
import { preferences } from '../core/storage.ts';
import { noSocialLogins, SocialLoginService } from './socialLogin.ts';

const host = new ChannelEnd();
host.connect(app);
const wechat = host.channel<object, WechatMethods>('zenva.art/wechat');
const qq = host.channel<object, QqMethods>('zenva.art/qq');
const douyin = host.channel<object, DouyinMethods>('art.zenva.canvas/douyin_auth');
const apple = host.channel<object, AppleMethods>('zenva.art/apple_sign_in');

beforeEach(() => app.connect(host));
afterEach(() => vi.useRealTimers());

const success = (token: string) => ({ status: 'success', token });
const failure = (message: string) => ({ status: 'failure', message });
const cancelled = { status: 'cancelled' };

test('the answers of each SDK are understood', async () => {
  wechat.answer({ isInstalled: () => true });
  for (const [response, result] of [
    [{ errorCode: 0, code: 'c' }, success('c')],
    [{ errorCode: 0 }, failure('微信授权失败，请重试')],
    [{ errorCode: -4, errorText: 'user denied' }, cancelled],
    [{ errorCode: -2, errorText: '签名错误' }, failure('签名错误')],
    [{}, failure('微信授权失败，请重试')],
  ] as const) {
    wechat.answer({ authorize: () => response });
    expect(await SocialLoginService.authorizeWechat()).toEqual(result);
  }
  qq.answer({ isInstalled: () => true });
  for (const [response, result] of [
    [{ ret: 0, openid: 'o', access_token: 't' }, success('t')],
    [{ ret: 0, access_token: 't' }, failure('QQ 登录失败，请重试')],
    [{ ret: 2 }, cancelled],
    [{ ret: 1, msg: '网络异常' }, failure('网络异常')],
  ] as const) {
    qq.answer({ login: () => response });
    expect(await SocialLoginService.authorizeQq()).toEqual(result);
  }
  expect(await SocialLoginService.authorizeDouyin()).toEqual(failure('抖音登录尚未初始化，请稍后重试'));
  const initialize = vi.fn(() => true);
  douyin.answer({ initialize });
  await SocialLoginService.initDouyin();
  await SocialLoginService.initDouyin();
  expect(initialize).toHaveBeenCalledOnce();
  expect(await SocialLoginService.authorizeDouyin()).toEqual(failure('当前版本暂不支持抖音登录'));
  for (const [response, result] of [
    [{ status: 'success', code: 'c' }, success('c')],
    [{ status: 'success', code: '' }, failure('抖音授权结果异常，请重试')],
    [{ status: 'notInstalled' }, { status: 'notInstalled' }],
    [{ status: 'error' }, failure('抖音授权失败，请重试')],
  ] as const) {
    douyin.answer({ authorize: () => response });
    expect(await SocialLoginService.authorizeDouyin()).toEqual(result);
  }
  apple.answer({
    getCredential: () => {
      throw new HostError('1001', 'The person has canceled');
    },
  });
  expect(await SocialLoginService.authorizeApple()).toEqual(cancelled);
});

test('not coming back from the other app counts as cancelling', async () => {
  vi.useFakeTimers();
  wechat.answer({ isInstalled: () => true, authorize: () => new Promise(() => undefined) });
  const asked = SocialLoginService.authorizeWechat();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(await asked).toEqual(cancelled);
});

test('no SDK is called before the privacy terms are accepted, and a failing one counts as not installed', async () => {
  const isInstalled = vi.fn(() => true);
  wechat.answer({ isInstalled });
  qq.answer({
    isInstalled: () => {
      throw new Error('not ready');
    },
  });
  preferences.set('has_agreed_privacy', false);
  expect(await SocialLoginService.getAvailability()).toEqual(noSocialLogins);
  expect(isInstalled).not.toHaveBeenCalled();
  preferences.set('has_agreed_privacy', true);
  expect(await SocialLoginService.getAvailability()).toEqual({ ...noSocialLogins, wechatInstalled: true });
});
