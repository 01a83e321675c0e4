import { randomInt } from 'node:crypto';
import type { Context } from 'hono';
import * as v from 'valibot';
import { badRequest, Refusal } from '../reply.ts';
import type { Service } from '../service.ts';
import { deviceOf } from '../sessions.ts';
import type { Store } from '../store.ts';
import { day, hour, minute } from '../times.ts';
import type { Attempts } from './attempts.ts';
import { fixedCode } from './testAccess.ts';

export type Scene = 'LOGIN' | 'MOBILE_REBIND_OLD' | 'MOBILE_REBIND_NEW' | 'ACCOUNT_DELETION';

const codeLifetime = 5 * minute;
const maxTries = 5;
/**
 * After this many unused codes in a day, somebody at the address may be guessing. Others can share it, so nobody is
 * refused. But a device that is new to a number then needs two codes in a row, which can't be guessed.
 */
const maxUnused = 100;
/** How long a device that has confirmed a number is trusted as the owner's. */
const trustedTime = 180 * day;

interface SentCode {
  readonly id: number;
  readonly code: string;
  readonly sent_at: number;
  readonly tries: number;
  readonly is_used: 0 | 1;
  readonly needs_second: 0 | 1;
}

/**
 * Text message codes. Each belongs to the device that has requested it, so requests and guesses of others don't
 * affect it. No message is sent: the code is printed to the terminal.
 */
export class SmsCodes {
  readonly #store: Store;
  readonly #attempts: Attempts;

  constructor({ store, every }: Service, attempts: Attempts) {
    this.#store = store;
    this.#attempts = attempts;
    store.migrate('smsCodes');
    every(hour, () => {
      const now = Date.now();
      store.run('delete from sms_codes where sent_at < ?', now - trustedTime);
      store.run('delete from sms_codes where sent_at < ? and is_used = 0', now - day);
    });
  }

  send(context: Context, mobile: string, scene: Scene): void {
    const device = deviceOf(context).id;
    const now = Date.now();
    const sent = this.#store.all<SentCode>(
      'select * from sms_codes where device_id = ? and mobile = ?',
      device,
      mobile,
    );
    if (sent.some((code) => !code.is_used && now - code.sent_at < minute)) {
      throw new Refusal(429, '验证码发送过于频繁，请稍后再试');
    }
    const isOwn = sent.some((code) => code.is_used);
    const unused = this.#attempts.count(context, 'smsCode', mobile, isOwn);
    const code = fixedCode(context) ?? String(randomInt(1_000_000)).padStart(6, '0');
    this.#store.run(
      `insert into sms_codes (mobile, scene, code, sent_at, device_id, needs_second)
       values (?, ?, ?, ?, ?, ?)`,
      mobile,
      scene,
      code,
      now,
      device,
      Number(!isOwn && unused >= maxUnused),
    );
    if (!process.env.VITEST) console.log(`短信验证码 ${maskMobile(mobile)}: ${code}`);
  }

  /**
   * Accepts only the latest code that this device has requested, once, and for five minutes. In the first minute the app
   * can't request another one, so the same one works again in case the answer was lost.
   */
  use(context: Context, mobile: string, scene: Scene, code: string): void {
    const sent = this.#store.get<SentCode>(
      'select * from sms_codes where device_id = ? and mobile = ? and scene = ? order by id desc limit 1',
      deviceOf(context).id,
      mobile,
      scene,
    );
    if (!sent) throw badRequest('请先获取验证码');
    if (sent.is_used && Date.now() - sent.sent_at > minute) throw badRequest('验证码已使用，请重新获取');
    if (Date.now() - sent.sent_at > codeLifetime) throw badRequest('验证码已过期，请重新获取');
    if (sent.tries >= maxTries) throw badRequest('验证码错误次数过多，请重新获取');
    if (sent.code !== code) {
      this.#store.run('update sms_codes set tries = tries + 1 where id = ?', sent.id);
      throw badRequest('验证码错误');
    }
    this.#store.run('update sms_codes set is_used = 1 where id = ?', sent.id);
    if (sent.needs_second) throw badRequest('当前网络环境需要再次验证，请重新获取验证码');
    this.#attempts.forgive(context, mobile);
  }

  forget(mobile: string): void {
    this.#store.run('delete from sms_codes where mobile = ?', mobile);
  }
}

export const mobileField = v.pipe(v.string(), v.trim(), v.regex(/^1[3-9]\d{9}$/));

export const maskMobile = (mobile: string) => `${mobile.slice(0, 3)}****${mobile.slice(-4)}`;
