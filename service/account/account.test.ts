/*
 * Exercises signing in, registering, changing an account and deleting it, over HTTP against a real
 * server that runs in the test process. All tests share that server and its temporary data folder,
 * and nothing is cleaned up between them, so they keep apart by taking new phone numbers and
 * devices. A client usually requests a code, logs in, completes a registration if the answer holds
 * a register token, and then sends its tokens with later requests. Time limits are tested by
 * moving the date, which is set back after each test. A few tests reach past HTTP into the
 * server's store to set up or check state.
 */
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { request, type IncomingMessage } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { json } from 'node:stream/consumers';
import sharp from 'sharp';
import { afterAll, afterEach, beforeAll, describe, expect, test, vi } from 'vitest';
import { TestDevice } from '../../scripts/testDevice.ts';
import { startServer, type RunningServer } from '../server.ts';
import type { Tokens } from '../sessions.ts';
import type { Ticket } from '../uploads.ts';

const folder = mkdtempSync(join(tmpdir(), 'zenvo-account-'));
/**
 * The tests never read a text message. This value is put into the environment before the server
 * starts, and is typed wherever a code is asked for.
 */
const code = '123456';
const day = 24 * 3_600_000;
let server: RunningServer;

beforeAll(async () => {
  // Some tests send requests from other addresses.
  vi.stubEnv('TEST_CODE', code);
  // Port 0 lets the system choose a free port, so the address is known only from here on. No test
  // endpoints are passed in, so clients here go through the real sign-in instead of the inherited
  // `signIn`, `renew` and `who`.
  server = await startServer({ port: 0, dataFolder: folder });
});

// Runs even after a failed test. Otherwise the next `advanceClock` would add to a date that is
// already moved. Stubbed environment variables are not restored here.
afterEach(() => {
  vi.useRealTimers();
});

afterAll(() => {
  server.close();
  rmSync(folder, { recursive: true });
});

/** Fakes only the date: the server runs in this process and needs its timers. */
function advanceClock(time: number): void {
  // `Date.now()` reads the date that is already faked, so calls add up: 61,000 and then 300,001
  // put the clock 361,001 ms ahead. Between calls the faked date stands still.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + time });
}

/**
 * Counts up from an eleven-digit number, so the first one handed out is 13800000001. No number is
 * handed out twice, which keeps accounts and request limits of one test out of the next.
 */
let mobiles = 13_800_000_000;
const newMobile = () => String((mobiles += 1));

/**
 * With a `registerToken`, the answer belongs to somebody without an account yet, and the
 * registration has to be completed before there are tokens to use.
 */
interface Login extends Tokens {
  readonly registerToken?: string;
  readonly user: { readonly id: number; readonly nickname: string };
}

class Client extends TestDevice {
  constructor(kind?: 'android-pad', address?: string) {
    // Reads the port when a client is made, so clients can be created only once `beforeAll` has
    // finished. `address` ends up in the X-Forwarded-For header, which makes the request look as
    // if it came through a proxy.
    super(`http://localhost:${server.port}`, kind, address);
  }

  /** The message of the refusal, or undefined if the request succeeds. */
  async refusal(path: string, body: object = {}): Promise<string | undefined> {
    const answer = await this.ask(path, body);
    return answer.code === 0 ? undefined : answer.message;
  }

  /**
   * The answer to the code request is ignored, so a refused request shows only in the login that
   * follows. A refused login arrives as a bare error code, and a caller that reads `user.id` from
   * it then throws.
   */
  async login(mobile: string): Promise<Login> {
    await this.call('/auth/sms/send', { mobile, scene: 'LOGIN' });
    return this.#enter((await this.call('/auth/login/mobile', { mobile, code })) as Login);
  }

  async loginWithWechat(name: string): Promise<Login> {
    const body = { provider: 'WECHAT', token: `test:${name}` };
    return this.#enter((await this.call('/auth/login/oauth', body)) as Login);
  }

  /**
   * Finishes the registration of a newcomer and passes on the answer of an existing user as it is.
   * Either way the tokens are kept, so later calls of this client are signed in.
   */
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

  /**
   * Needs an account with a phone number, since the code goes there. The code is exchanged for a
   * verification token, and only that token confirms the deletion.
   */
  async requestDeletion(): Promise<unknown> {
    await this.call('/users/me/account-deletion/sms/send', {});
    const proof = await this.call('/users/me/account-deletion/sms/verify', { code });
    const { verificationToken } = proof as { verificationToken: string };
    return this.call('/users/me/account-deletion/confirm', { verificationToken });
  }
}

describe('a text message code', () => {
  // Unlike `Client.login`, this neither keeps tokens nor completes a registration. A new number
  // therefore stays without an account, however often it is used here.
  const login = (device: Client, mobile: string, typed = code) =>
    device.refusal('/auth/login/mobile', { mobile, code: typed });
  const send = (device: Client, mobile: string) =>
    device.refusal('/auth/sms/send', { mobile, scene: 'LOGIN' });

  test('works once, within five minutes and five tries', async () => {
    const [device, mobile] = [new Client(), newMobile()];
    expect(await login(device, mobile)).toBe('请先获取验证码');
    await send(device, mobile);
    // Five wrong tries use up the code, so the sixth is refused although it is right.
    for (let count = 0; count < 5; count += 1)
      expect(await login(device, mobile, '000000')).toBe('验证码错误');
    expect(await login(device, mobile)).toBe('验证码错误次数过多，请重新获取');
    // Just over the minute that has to pass before an unused code can be replaced.
    advanceClock(61_000);
    await send(device, mobile);
    // One millisecond past the five minutes. The next code can then be requested at once, because
    // the minute is long over as well.
    advanceClock(5 * 60_000 + 1);
    expect(await login(device, mobile)).toBe('验证码已过期，请重新获取');
    await send(device, mobile);
    // The second time, as after a lost answer.
    for (let times = 0; times < 2; times += 1) expect(await login(device, mobile)).toBeUndefined();
    // A used code is accepted again only for a short while, for the sake of repeated requests.
    // After 61 seconds it counts as used.
    advanceClock(61_000);
    expect(await login(device, mobile)).toBe('验证码已使用，请重新获取');
  });

  test('can be requested once a minute, and ten times a day if it is never used', async () => {
    const [device, mobile] = [new Client(), newMobile()];
    expect(await send(device, mobile)).toBeUndefined();
    expect(await send(device, mobile)).toBe('验证码发送过于频繁，请稍后再试');
    // Using the code lifts the one-minute wait, so the next request succeeds without moving the
    // clock.
    await login(device, mobile);
    expect(await send(device, mobile)).toBeUndefined();
    // Together with the unused code requested just before, these nine make ten. The eleventh is
    // refused, although a minute has passed.
    for (let count = 0; count < 9; count += 1) {
      advanceClock(61_000);
      expect(await send(device, mobile)).toBeUndefined();
    }
    advanceClock(61_000);
    expect(await send(device, mobile)).toBe('今日获取验证码次数已达上限，请明天再试');
    advanceClock(day);
    expect(await send(device, mobile)).toBeUndefined();
  });

  test('reaches its owner even if strangers request and guess codes for the number', async () => {
    const [owner, mobile] = [new Client(), newMobile()];
    // Makes this device one that has already signed in with the number, which is what the last two
    // checks of the test rely on.
    await owner.login(mobile);
    // This device has never signed in with the number. Its code is requested before the strangers
    // begin and has to survive their 44 wrong guesses.
    const newcomer = new Client();
    await send(newcomer, mobile);
    // Each time from a new device. Every address has a limit, which is lower for the later ones.
    const answers: (string | undefined)[] = [];
    for (let count = 0; count < 44; count += 1) {
      // The same address, as different proxies write it.
      const prefix = count % 2 ? '::ffff:' : '';
      const stranger = new Client(undefined, `${prefix}203.0.113.${Math.floor(count / 11)}`);
      answers.push(await send(stranger, mobile));
      await login(stranger, mobile, '000000');
    }
    expect(answers.filter((answer) => answer === undefined)).toHaveLength(31);
    // Even on a new device at a new address.
    const elsewhere = new Client(undefined, '198.51.100.9');
    expect(await send(elsewhere, mobile)).toBeUndefined();
    expect(await login(elsewhere, mobile)).toBeUndefined();
    expect(await login(newcomer, mobile)).toBeUndefined();
    expect(await send(owner, mobile)).toBeUndefined();
    expect(await login(owner, mobile)).toBeUndefined();
  });

  test('reaches everybody behind an address where many codes were left unused, after a second one', async () => {
    const school = '192.0.2.1';
    // Each code goes to another number and another device, so the address is all that these
    // requests have in common.
    for (let count = 0; count < 100; count += 1) {
      expect(await send(new Client(undefined, school), newMobile())).toBeUndefined();
    }
    const [pupil, mobile] = [new Client(undefined, school), newMobile()];
    // The first code from such an address does not sign in, and the refusal asks for a new one.
    // The second request needs no wait, and from then on codes work normally, as the second round
    // of the loop shows.
    await send(pupil, mobile);
    expect(await login(pupil, mobile)).toContain('请重新获取验证码');
    for (let times = 0; times < 2; times += 1) {
      expect(await send(pupil, mobile)).toBeUndefined();
      expect(await login(pupil, mobile)).toBeUndefined();
    }
  });

  test('the default code and the test accounts work on this machine only', async () => {
    // Removes the variable while the server is running, so that the built-in code, which is the
    // same as `code`, has to do.
    vi.stubEnv('TEST_CODE', undefined);
    try {
      const signIn = async (device: Client) => {
        const mobile = newMobile();
        await send(device, mobile);
        const social = { provider: 'WECHAT', token: 'test:小满' };
        return [await login(device, mobile), await device.refusal('/auth/login/oauth', social)];
      };
      expect(await signIn(new Client())).toEqual([undefined, undefined]);
      const throughProxy = new Client(undefined, '203.0.113.7');
      expect(await signIn(throughProxy)).toEqual(['验证码错误', '授权已失效，请重新授权']);
      const messageFor = async (headers: Readonly<Record<string, string>>) => {
        // Uses `node:http`, because `fetch` restricts headers such as Host and Connection. The
        // given headers are spread last and so replace the defaults, which leaves a single
        // difference from an accepted request in each case below.
        const sent = request(`http://localhost:${server.port}/api/v1/auth/login/oauth`, {
          method: 'POST',
          headers: { 'X-Device-Id': crypto.randomUUID(), Connection: 'keep-alive', ...headers },
        }).end(JSON.stringify({ provider: 'WECHAT', token: 'test:小满' }));
        const [answer] = (await once(sent, 'response')) as [IncomingMessage];
        return ((await json(answer)) as { readonly message: string }).message;
      };
      const ownNames = ['localhost:5173', '127.0.0.1', '[::1]:3000'];
      for (const name of ownNames) {
        expect(await messageFor({ Host: name, Origin: `http://${name}` }), name).toBe('success');
      }
      for (const headers of [
        // nginx sends only this header unless its settings name more.
        { Connection: 'close' },
        // Through a forwarded port.
        { Host: 'zenvo.example' },
        // From pages of others in this machine's browser.
        { Origin: 'https://zenvo.example' },
        { Origin: 'null' },
      ]) {
        expect(await messageFor(headers), JSON.stringify(headers)).toBe('授权已失效，请重新授权');
      }
    } finally {
      // Needed even if a check fails: `afterEach` resets only the clock, and later tests that send
      // from other addresses depend on this code.
      vi.stubEnv('TEST_CODE', code);
    }
  });
});

test('registered numbers and invitation codes can’t be found by trying', async () => {
  const tries = async (newDevice: () => Client, path: string, bodyOf: (count: number) => object) => {
    // Returns how many tries got through before the daily limit: 20 means that counts 0 to 19 were
    // answered and the next was refused. Other refusals, such as for a wrong invitation code,
    // count as answered. Without a limit the loop would run until the test times out.
    for (let count = 0; ; count += 1) {
      if ((await newDevice().refusal(path, bodyOf(count)))?.endsWith('请明天再试')) return count;
    }
  };
  const check = () => ({ mobile: newMobile() });
  const device = new Client(undefined, '198.51.100.1');
  expect(await tries(() => device, '/auth/mobile/registration/check', check)).toBe(20);
  // One home can have many IPv6 networks, each with as many addresses as an attacker could want.
  const anyOf = (count: number) => Math.floor(Math.random() * count).toString(16);
  // Each try has a new device and an address in one of 256 networks. The padding keeps them in one
  // block: 10 becomes "0a" and gives 2001:db8:0:70a::, whereas "7a" would lie outside 700 to 7ff.
  // The limit has to count the whole block to stop at 100.
  const hydra = () => new Client(undefined, `2001:db8:0:7${anyOf(256).padStart(2, '0')}::${anyOf(65_536)}`);
  expect(await tries(hydra, '/auth/mobile/registration/check', check)).toBe(100);

  const login = await device.call('/auth/login/oauth', { provider: 'QQ', token: 'test:猜测' });
  const { registerToken } = login as Login;
  const guess = (count: number) => ({ registerToken, invitationCode: `GUESS${count}` });
  expect(await tries(() => device, '/auth/register/v2/bind-invitation', guess)).toBe(10);
  // Using up the guesses blocks only invitation codes. The registration itself can still be
  // completed without one.
  expect(await device.refusal('/auth/register/complete', { registerToken, invitationCode: '' })).toBe(
    undefined,
  );
});

describe('a registration', () => {
  // Writes the invitation straight into the database, valid for a day, and returns the code so
  // that it can be used inside a request body.
  const newInvitation = (invitation: string) => {
    const insert = 'insert into invitations (code, owner_id, ends_at) values (?, 0, ?)';
    server.service.store.run(insert, invitation, Date.now() + day);
    return invitation;
  };

  test('creates one account, even if the last request is repeated', async () => {
    const [device, mobile] = [new Client(), newMobile()];
    await device.call('/auth/sms/send', { mobile, scene: 'LOGIN' });
    const { registerToken } = (await device.call('/auth/login/mobile', { mobile, code })) as Login;
    const body = { registerToken, invitationCode: newInvitation('ONCE') };
    // The requests run one after the other with the same body. The second has to return the
    // account of the first, although the invitation code is used up by then.
    const [first, second] = [
      await device.call('/auth/register/complete', body),
      await device.call('/auth/register/complete', body),
    ] as Login[];
    expect(second!.user.id).toBe(first!.user.id);
    expect((await new Client().login(mobile)).user.id).toBe(first!.user.id);
    // The register token is tied to the device that received it, so the same body fails on another
    // one. Two minutes later it fails on the first device, too.
    expect(await new Client().refusal('/auth/register/complete', body)).toBe('注册验证已失效，请重新登录');
    advanceClock(2 * 60_000 + 1);
    expect(await device.refusal('/auth/register/complete', body)).toBe('注册验证已失效，请重新登录');
  });

  test('accepts an invitation code only once', async () => {
    newInvitation('ABC123');
    // Every call is a new person on a new device. The registration is completed only if the
    // invitation code was accepted, and the result is the first refusal of the two steps.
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
    // Also shows that upper and lower case don't matter: the stored code is ABC123, and the next
    // check finds it used.
    expect(await register('abc123')).toBeUndefined();
    expect(await register('ABC123')).toBe('邀请码已被使用');
    expect(await register('ZENVO')).toBeUndefined();
  });

  test('with a social account can add a free phone number, which then signs in, too', async () => {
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
    // The refused number leaves the registration intact, so another number can be added with the
    // same register token.
    expect(await bind(taken)).toBe('该手机号已被其他账号绑定，请更换手机号');
    expect(await bind(mobile)).toBeUndefined();
    const { user } = (await device.call('/auth/register/v2/complete', { registerToken })) as Login;
    expect(user).toMatchObject({ nickname: '青石', hasBoundPhone: true });
    expect((await new Client().login(mobile)).user.id).toBe(user.id);
  });

  test('continues without a phone number that somebody else has taken in the meantime', async () => {
    const [device, mobile] = [new Client(), newMobile()];
    const { registerToken } = (await device.call('/auth/login/oauth', {
      provider: 'QQ',
      token: 'test:慢一步',
    })) as Login;
    await device.call('/auth/sms/send', { mobile, scene: 'LOGIN' });
    await device.call('/auth/register/v2/bind-mobile', { registerToken, mobile, code });
    // Registers the number after it was confirmed for the first device, but before that device
    // completes its registration.
    await new Client().login(mobile);
    const complete = () => device.ask('/auth/register/v2/complete', { registerToken });
    // The first attempt reports the conflict and gives up the number. The same request then
    // succeeds without it, so the person isn't stuck.
    expect((await complete()).message).toBe('该手机号已被其他账号绑定，请更换手机号');
    expect((await complete()).data).toMatchObject({ user: { nickname: '慢一步', hasBoundPhone: false } });
  });
});

describe('ways to sign in', () => {
  test('somebody else’s social account can be taken over by force, a phone number can’t', async () => {
    const [owner, other, mobile] = [new Client(), new Client(), newMobile()];
    const { user } = await owner.login(mobile);
    await owner.call('/users/me/bind-wechat', { token: 'test:小满', force: false });
    await other.loginWithWechat('小雨');
    // A conflict isn't an error here. The request succeeds with data that names the account which
    // holds the identity, so that the app can ask whether to take it over.
    const taken = { success: false, alreadyBound: true, boundAccount: { nickname: user.nickname } };
    expect(await other.bindMobile(mobile)).toMatchObject(taken);
    const third = new Client();
    await third.login(newMobile());
    expect(await third.call('/users/me/bind-wechat', { token: 'test:小满', force: false })).toMatchObject(
      taken,
    );
    // Moves the social account. The previous owner loses it, but can still sign in with the phone
    // number.
    expect(await third.call('/users/me/bind-wechat', { token: 'test:小满', force: true })).toEqual({
      success: true,
    });
    expect(await owner.call('/users/me')).toMatchObject({ hasBoundWechat: false });
    expect(await third.call('/users/me')).toMatchObject({ hasBoundWechat: true, wechatNickname: '小满' });
  });

  test('the last one can’t be removed', async () => {
    const device = new Client();
    await device.loginWithWechat('独行');
    const unbind = () => device.refusal('/auth/unbind', { identityType: 'WECHAT' });
    expect(await unbind()).toBe('这是当前账号唯一的登录方式，请先绑定手机号');
    await device.bindMobile(newMobile());
    expect(await unbind()).toBeUndefined();
  });

  test('changing the phone number takes codes for both numbers, and works once in 30 days', async () => {
    const [device, old, next] = [new Client(), newMobile(), newMobile()];
    const { user } = await device.login(old);
    // Used twice: first to get the token that proves access to the old number, and later to show
    // that the 30-day limit is reported at this first step already.
    const verifyOld = async () => {
      await device.call('/auth/sms/send', { mobile: old, scene: 'MOBILE_REBIND_OLD' });
      return device.ask('/users/me/mobile-rebind/verify-old-code', { code });
    };
    const { token } = (await verifyOld()).data as { token: string };
    await device.call('/auth/sms/send', { mobile: next, scene: 'MOBILE_REBIND_NEW' });
    const body = { mobile: next, code, token };
    // The refusal must not use up the code for the new number, because the next request sends the
    // same code with the real token.
    expect(await device.refusal('/users/me/bind-mobile', { ...body, token: 'made-up' })).toBe(
      '身份验证已过期，请重新验证',
    );
    expect(await device.call('/users/me/bind-mobile', body)).toEqual({ success: true });
    expect((await new Client('android-pad').login(next)).user.id).toBe(user.id);
    expect((await verifyOld()).message).toBe('一个账号30天内只能更换一次手机号');
  });
});

describe('deleting an account', () => {
  test('signs out the other devices right away', async () => {
    const [phone, tablet, mobile] = [new Client(), new Client('android-pad'), newMobile()];
    await phone.login(mobile);
    await tablet.login(mobile);
    await phone.requestDeletion();
    // Both the access token and the refresh token of the tablet stop working, each with its own
    // error code, while the phone that made the request stays signed in and can follow the
    // deletion.
    expect(await tablet.call('/users/me')).toBe(401_001);
    expect(await tablet.call('/auth/refresh', { refreshToken: tablet.tokens!.refreshToken })).toBe(401_010);
    expect(await phone.call('/users/me/account-deletion/status')).toMatchObject({ status: 'PENDING' });
    // Signing in again is allowed during the week and doesn't end the deletion at once, so the
    // status is still pending.
    await tablet.login(mobile);
    expect(await tablet.call('/users/me/account-deletion/status')).toMatchObject({ status: 'PENDING' });
  });

  test('frees the phone number and deletes uploads after a week', async () => {
    const [device, mobile] = [new Client(), newMobile()];
    const { user } = await device.login(mobile);
    const file = { contentType: 'image/png' };
    const { uploadUrl, fileUrl } = (await device.call('/community/works/upload-url', file)) as Ticket;
    const body = await sharp({ create: { width: 9, height: 9, channels: 3, background: '#72b3ff' } })
      .png()
      .toBuffer();
    await fetch(uploadUrl, { method: 'PUT', body });
    // Makes sure that the file was there, so that the 404 at the end really means that it was
    // deleted.
    expect((await fetch(fileUrl)).status).toBe(200);
    expect(await device.requestDeletion()).toMatchObject({ status: 'PENDING' });
    advanceClock(7 * day + 1);
    // The number is free again, so this login registers a new account with a different id.
    expect((await new Client().login(mobile)).user.id).not.toBe(user.id);
    expect(await device.call('/users/me')).toBe(401_001);
    // The file is removed separately from the requests above, so the check is repeated until it is
    // gone. That works because only the date is faked and timers still run.
    await expect.poll(async () => (await fetch(fileUrl)).status).toBe(404);
  });

  test('can be cancelled by a request, or by signing in again and staying signed in', async () => {
    const [device, mobile] = [new Client(), newMobile()];
    const { user } = await device.login(mobile);
    await device.requestDeletion();
    await device.call('/users/me/account-deletion/cancel', {});
    expect(await device.call('/users/me/account-deletion/status')).toMatchObject({ status: 'CANCELED' });
    await device.requestDeletion();
    // Signing in leaves the deletion pending. It is dropped only when the week ends with the
    // person still signed in, which the unchanged id shows.
    await device.login(mobile);
    expect(await device.call('/users/me/account-deletion/status')).toMatchObject({ status: 'PENDING' });
    advanceClock(7 * day + 1);
    expect((await new Client().login(mobile)).user.id).toBe(user.id);
  });

  test('is cancelled if its answer was lost and the person goes on using the app', async () => {
    const [device, mobile] = [new Client(), newMobile()];
    const { user, refreshToken } = await device.login(mobile);
    await device.requestDeletion();
    advanceClock(day);
    // Uses the refresh token from before the deletion request, as an app would that never learned
    // of its success.
    expect(await device.call('/auth/refresh', { refreshToken })).toMatchObject({ user: { id: user.id } });
    // One day has passed already, so this ends one millisecond after the full week.
    advanceClock(6 * day + 1);
    expect((await new Client().login(mobile)).user.id).toBe(user.id);
  });

  test('needs a code for the account’s phone number', async () => {
    const device = new Client();
    await device.login(newMobile());
    // Skips the two steps that lead to a verification token.
    const confirm = (verificationToken: string) =>
      device.refusal('/users/me/account-deletion/confirm', { verificationToken });
    expect(await confirm('')).toBe('身份验证已过期，请重新验证');
  });
});

test('requests can be repeated after a lost answer', async () => {
  const [device, mobile, next] = [new Client(), newMobile(), newMobile()];
  // Returns only the second answer, since the first stands for the one that got lost. The
  // repetition has to look like a success, not like a used code or a missing identity.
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
  // Neither the code nor the token is checked for success here, but the refusal must leave the
  // token usable: the change to the other number below sends it again.
  expect(await device.refusal('/users/me/bind-mobile', { mobile, code, token })).toBe(
    '新手机号不能与当前手机号相同',
  );
  await device.call('/auth/sms/send', { mobile: next, scene: 'MOBILE_REBIND_NEW' });
  expect(await twice('/users/me/bind-mobile', { mobile: next, code, token })).toEqual({ success: true });

  await device.call('/users/me/account-deletion/sms/send', {});
  const proof = (await device.call('/users/me/account-deletion/sms/verify', { code })) as object;
  expect(await twice('/users/me/account-deletion/confirm', proof)).toMatchObject({ status: 'PENDING' });
});

test('restricted people see the restriction in their account, and it expires', async () => {
  const device = new Client();
  const { id } = (await device.login(newMobile())).user;
  // The server runs in this process, so the test can set the restriction in the database and call
  // the check directly.
  const { store, users } = server.service;
  const end = new Date(Date.now() + day).toISOString();
  store.run("update users set status = 'BANNED', banned_until = ? where id = ?", end, id);
  expect(await device.call('/users/me')).toMatchObject({ status: 'BANNED', estimatedUnbanAt: end });
  expect(() => users.checkMayAct(id)).toThrow('账号当前处于限制状态，暂不支持此操作');
  // Nothing is written to lift the restriction. Passing the stored end is enough.
  advanceClock(day + 1);
  expect(() => users.checkMayAct(id)).not.toThrow();
});

test('people can change their name and picture, and once their Zenvo id', async () => {
  const [device, other] = [new Client(), new Client()];
  await device.login(newMobile());
  await other.login(newMobile());
  const { uploadUrl } = (await device.call('/users/avatar/upload-url', {
    contentType: 'image/png',
  })) as Ticket;
  // The upload address without its query is the address of the picture. It is refused as an avatar
  // until the file has been uploaded.
  const [avatar] = uploadUrl.split('?');
  expect(await device.refusal('/users/profile', { avatar })).toBe('头像上传失败，请重试');
  const body = await sharp({ create: { width: 9, height: 9, channels: 3, background: '#72b3ff' } })
    .png()
    .toBuffer();
  await fetch(uploadUrl, { method: 'PUT', body });
  const chosen = { nickname: '青石_01', avatar, bio: '画猫的人', zenvaId: 'Qing_Shi' };
  // The second time, as after a lost answer.
  for (let times = 0; times < 2; times += 1) {
    expect(await device.call('/users/profile', chosen)).toMatchObject({
      user: { ...chosen, isZenvaIdModified: true },
    });
  }
  // A picture can be used only by the person who uploaded it, even though the file exists by now.
  expect(await other.refusal('/users/profile', { avatar })).toBe('头像上传失败，请重试');
  expect(await device.refusal('/users/profile', { zenvaId: 'other_one' })).toBe('Zenvo号只能修改一次');
  // Ids are kept as typed but compared without regard to case, so this one collides with Qing_Shi.
  expect(await other.refusal('/users/profile', { zenvaId: 'qing_shi' })).toBe('该Zenvo号已被使用');
  // In turn: markup in the name, a name of one character, an id made only of digits, and a text
  // one character over the limit of 100.
  for (const wrong of [
    { nickname: '<b>' },
    { nickname: '猫' },
    { zenvaId: '123456' },
    { bio: '长'.repeat(101) },
  ]) {
    expect(await other.refusal('/users/profile', wrong)).toBe('请求参数错误');
  }
  // Confirms that the refused values were not saved.
  expect(await other.call('/users/me')).toMatchObject({
    nickname: expect.not.stringContaining('<'),
    bio: '',
  });
});
