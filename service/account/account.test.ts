import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, describe, expect, test, vi } from 'vitest';
import { TestDevice } from '../../scripts/testDevice.ts';
import { startServer, type RunningServer } from '../server.ts';
import type { Tokens } from '../sessions.ts';

const folder = mkdtempSync(join(tmpdir(), 'zenvo-account-'));
const code = '123456';
const day = 24 * 3_600_000;
let server: RunningServer;

beforeAll(async () => {
  // The codes.
  vi.spyOn(console, 'log').mockReturnValue(undefined);
  server = await startServer({ port: 0, dataFolder: folder });
});

afterEach(() => {
  vi.useRealTimers();
});

afterAll(() => {
  server.close();
  rmSync(folder, { recursive: true });
});

/** Only the clock: the server runs in this process, and its timers must go on. */
function later(time: number): void {
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + time });
}

let mobiles = 13_800_000_000;
const newMobile = () => String((mobiles += 1));

interface Login extends Tokens {
  readonly registerToken?: string;
  readonly user: { readonly id: number; readonly nickname: string };
}

class Client extends TestDevice {
  constructor(kind?: 'android-pad') {
    super(`http://localhost:${server.port}`, kind);
  }

  /** What the person reads where the service refuses, else nothing. */
  async refusal(path: string, body: object = {}): Promise<string | undefined> {
    const answer = await this.ask(path, body);
    return answer.code === 0 ? undefined : answer.message;
  }

  async login(mobile: string): Promise<Login> {
    await this.call('/auth/sms/send', { mobile, scene: 'LOGIN' });
    return this.#enter((await this.call('/auth/login/mobile', { mobile, code })) as Login);
  }

  async loginWithWechat(name: string): Promise<Login> {
    const body = { provider: 'WECHAT', token: `test:${name}` };
    return this.#enter((await this.call('/auth/login/oauth', body)) as Login);
  }

  async #enter(answer: Login): Promise<Login> {
    const { registerToken } = answer;
    const login = registerToken
      ? ((await this.call('/auth/register/complete', { registerToken, invitationCode: '' })) as Login)
      : answer;
    this.tokens = login;
    return login;
  }

  async bindMobile(mobile: string): Promise<unknown> {
    await this.call('/auth/sms/send', { mobile, scene: 'LOGIN' });
    return this.call('/users/me/bind-mobile', { mobile, code });
  }

  async requestDeletion(): Promise<unknown> {
    await this.call('/users/me/account-deletion/sms/send', {});
    const proof = await this.call('/users/me/account-deletion/sms/verify', { code });
    const { verificationToken } = proof as { verificationToken: string };
    return this.call('/users/me/account-deletion/confirm', { verificationToken });
  }
}

describe('the code of a text message', () => {
  const login = (mobile: string, typed = code) =>
    new Client().refusal('/auth/login/mobile', { mobile, code: typed });
  const send = (mobile: string) => new Client().refusal('/auth/sms/send', { mobile, scene: 'LOGIN' });

  test('counts once, for five minutes and five tries', async () => {
    const mobile = newMobile();
    expect(await login(mobile)).toBe('请先获取验证码');
    await send(mobile);
    for (let count = 0; count < 5; count += 1) expect(await login(mobile, '000000')).toBe('验证码错误');
    expect(await login(mobile)).toBe('验证码错误次数过多，请重新获取');
    later(61_000);
    await send(mobile);
    later(5 * 60_000 + 1);
    expect(await login(mobile)).toBe('验证码已过期，请重新获取');
    await send(mobile);
    expect(await login(mobile)).toBeUndefined();
    expect(await login(mobile)).toBe('验证码已使用，请重新获取');
  });

  test('is sent once a minute, and ten times a day to those who never use it', async () => {
    const mobile = newMobile();
    expect(await send(mobile)).toBeUndefined();
    expect(await send(mobile)).toBe('验证码发送过于频繁，请稍后再试');
    await login(mobile);
    expect(await send(mobile)).toBeUndefined();
    for (let count = 0; count < 9; count += 1) {
      later(61_000);
      expect(await send(mobile)).toBeUndefined();
    }
    later(61_000);
    expect(await send(mobile)).toBe('今日获取验证码次数已达上限，请明天再试');
    later(day);
    expect(await send(mobile)).toBeUndefined();
  });
});

describe('a registration', () => {
  const newInvitation = (invitation: string) => {
    const insert = 'insert into invitations (code, owner_id, ends_at) values (?, 0, ?)';
    server.service.store.run(insert, invitation, Date.now() + day);
    return invitation;
  };

  test('ends in one account, also when its last answer was lost', async () => {
    const [device, mobile] = [new Client(), newMobile()];
    await device.call('/auth/sms/send', { mobile, scene: 'LOGIN' });
    const { registerToken } = (await device.call('/auth/login/mobile', { mobile, code })) as Login;
    const body = { registerToken, invitationCode: newInvitation('ONCE') };
    const [first, second] = [
      await device.call('/auth/register/complete', body),
      await device.call('/auth/register/complete', body),
    ] as Login[];
    expect(second!.user.id).toBe(first!.user.id);
    expect((await new Client().login(mobile)).user.id).toBe(first!.user.id);
    expect(await new Client().refusal('/auth/register/complete', body)).toBe('注册验证已失效，请重新登录');
    later(2 * 60_000 + 1);
    expect(await device.refusal('/auth/register/complete', body)).toBe('注册验证已失效，请重新登录');
  });

  test('takes an invitation once', async () => {
    newInvitation('ABC123');
    const register = async (invitationCode: string) => {
      const device = new Client();
      const token = `test:${crypto.randomUUID().slice(0, 8)}`;
      const { registerToken } = (await device.call('/auth/login/oauth', { provider: 'QQ', token })) as Login;
      const refusal = await device.refusal('/auth/register/v2/bind-invitation', {
        registerToken,
        invitationCode,
      });
      return refusal ?? device.refusal('/auth/register/v2/complete', { registerToken });
    };
    expect(await register('NOPE')).toBe('邀请码无效，请检查后重试');
    expect(await register('abc123')).toBeUndefined();
    expect(await register('ABC123')).toBe('邀请码已被使用');
    expect(await register('ZENVO')).toBeUndefined();
  });

  test('of a social account can bind a free number, which then signs in too', async () => {
    const [device, mobile, taken] = [new Client(), newMobile(), newMobile()];
    await new Client().login(taken);
    const { registerToken } = (await device.call('/auth/login/oauth', {
      provider: 'APPLE',
      token: 'test:青石',
    })) as Login;
    const bind = async (number: string) => {
      await device.call('/auth/sms/send', { mobile: number, scene: 'LOGIN' });
      return device.refusal('/auth/register/v2/bind-mobile', { registerToken, mobile: number, code });
    };
    expect(await bind(taken)).toBe('该手机号已被其他账号绑定，请更换手机号');
    expect(await bind(mobile)).toBeUndefined();
    const { user } = (await device.call('/auth/register/v2/complete', { registerToken })) as Login;
    expect(user).toMatchObject({ nickname: '青石', hasBoundPhone: true });
    expect((await new Client().login(mobile)).user.id).toBe(user.id);
  });
});

describe('ways to sign in', () => {
  test('a number or a social account of somebody else is named, and only the social one can be taken', async () => {
    const [owner, other, mobile] = [new Client(), new Client(), newMobile()];
    const { user } = await owner.login(mobile);
    await owner.call('/users/me/bind-wechat', { token: 'test:小满', force: false });
    await other.loginWithWechat('小雨');
    const taken = { success: false, alreadyBound: true, boundAccount: { nickname: user.nickname } };
    expect(await other.bindMobile(mobile)).toMatchObject(taken);
    const third = new Client();
    await third.login(newMobile());
    expect(await third.call('/users/me/bind-wechat', { token: 'test:小满', force: false })).toMatchObject(
      taken,
    );
    expect(await third.call('/users/me/bind-wechat', { token: 'test:小满', force: true })).toEqual({
      success: true,
    });
    expect(await owner.call('/users/me')).toMatchObject({ hasBoundWechat: false });
    expect(await third.call('/users/me')).toMatchObject({ hasBoundWechat: true, wechatNickname: '小满' });
  });

  test('the last one stays', async () => {
    const device = new Client();
    await device.loginWithWechat('独行');
    const unbind = () => device.refusal('/auth/unbind', { identityType: 'WECHAT' });
    expect(await unbind()).toBe('这是当前账号唯一的登录方式，请先绑定手机号');
    await device.bindMobile(newMobile());
    expect(await unbind()).toBeUndefined();
  });

  test('a number is changed by whoever holds both, once in 30 days', async () => {
    const [device, old, next] = [new Client(), newMobile(), newMobile()];
    const { user } = await device.login(old);
    const verifyOld = async () => {
      await device.call('/auth/sms/send', { mobile: old, scene: 'MOBILE_REBIND_OLD' });
      return device.ask('/users/me/mobile-rebind/verify-old-code', { code });
    };
    const { token } = (await verifyOld()).data as { token: string };
    await device.call('/auth/sms/send', { mobile: next, scene: 'MOBILE_REBIND_NEW' });
    const body = { mobile: next, code, token };
    expect(await device.refusal('/users/me/bind-mobile', { ...body, token: 'made-up' })).toBe(
      '身份验证已过期，请重新验证',
    );
    expect(await device.call('/users/me/bind-mobile', body)).toEqual({ success: true });
    expect((await new Client('android-pad').login(next)).user.id).toBe(user.id);
    expect((await verifyOld()).message).toBe('一个账号30天内只能更换一次手机号');
  });
});

describe('the deletion of an account', () => {
  test('frees the number after a week', async () => {
    const [device, mobile] = [new Client(), newMobile()];
    const { user } = await device.login(mobile);
    expect(await device.requestDeletion()).toMatchObject({ status: 'PENDING' });
    later(7 * day + 1);
    expect((await new Client().login(mobile)).user.id).not.toBe(user.id);
    expect(await device.call('/users/me')).toBe(401_001);
  });

  test('is taken back by a word, or by whoever signs in again and stays', async () => {
    const [device, mobile] = [new Client(), newMobile()];
    const { user } = await device.login(mobile);
    await device.requestDeletion();
    await device.call('/users/me/account-deletion/cancel', {});
    expect(await device.call('/users/me/account-deletion/status')).toMatchObject({ status: 'CANCELED' });
    await device.requestDeletion();
    await device.login(mobile);
    expect(await device.call('/users/me/account-deletion/status')).toMatchObject({ status: 'PENDING' });
    later(7 * day + 1);
    expect((await new Client().login(mobile)).user.id).toBe(user.id);
  });

  test('needs the code of the bound number', async () => {
    const device = new Client();
    await device.login(newMobile());
    const confirm = (verificationToken: string) =>
      device.refusal('/users/me/account-deletion/confirm', { verificationToken });
    expect(await confirm('')).toBe('身份验证已过期，请重新验证');
  });
});

test('what was done already, but its answer lost, can be asked for again', async () => {
  const [device, mobile, next] = [new Client(), newMobile(), newMobile()];
  const twice = async (path: string, body: object) => {
    await device.call(path, body);
    return device.call(path, body);
  };
  await device.loginWithWechat('断线');
  await device.call('/auth/sms/send', { mobile, scene: 'LOGIN' });
  expect(await twice('/users/me/bind-mobile', { mobile, code })).toEqual({ success: true });
  expect(await twice('/auth/unbind', { identityType: 'WECHAT' })).toEqual({ success: true });

  await device.call('/auth/sms/send', { mobile, scene: 'MOBILE_REBIND_OLD' });
  const { token } = (await device.call('/users/me/mobile-rebind/verify-old-code', { code })) as {
    token: string;
  };
  expect(await device.refusal('/users/me/bind-mobile', { mobile, code, token })).toBe(
    '新手机号不能与当前手机号相同',
  );
  await device.call('/auth/sms/send', { mobile: next, scene: 'MOBILE_REBIND_NEW' });
  expect(await twice('/users/me/bind-mobile', { mobile: next, code, token })).toEqual({ success: true });

  await device.call('/users/me/account-deletion/sms/send', {});
  const proof = (await device.call('/users/me/account-deletion/sms/verify', { code })) as object;
  expect(await twice('/users/me/account-deletion/confirm', proof)).toMatchObject({ status: 'PENDING' });
});

test('a restriction shows in the own record, and ends by itself', async () => {
  const device = new Client();
  const { id } = (await device.login(newMobile())).user;
  const { store, users } = server.service;
  const end = new Date(Date.now() + day).toISOString();
  store.run("update users set status = 'BANNED', banned_until = ? where id = ?", end, id);
  expect(await device.call('/users/me')).toMatchObject({ status: 'BANNED', estimatedUnbanAt: end });
  expect(() => users.checkMayAct(id)).toThrow('账号当前处于限制状态，暂不支持此操作');
  later(day + 1);
  expect(() => users.checkMayAct(id)).not.toThrow();
});
