import { randomInt } from 'node:crypto';
import * as v from 'valibot';
import { Refusal } from '../reply.ts';
import type { Store } from '../store.ts';
import { fixedCode } from './testAccess.ts';

export type Scene = 'LOGIN' | 'MOBILE_REBIND_OLD' | 'MOBILE_REBIND_NEW' | 'ACCOUNT_DELETION';

const minute = 60_000;
const day = 24 * 60 * minute;
const codeLife = 5 * minute;
const maxTries = 5;
/** Codes that nobody has used, for one number on one day. */
const maxUnused = 10;

interface SentCode {
  readonly id: number;
  readonly code: string;
  readonly sent_at: number;
  readonly tries: number;
  readonly is_used: 0 | 1;
}

/** The codes that prove that a phone number is somebody's. There is no text message: the terminal shows them. */
export class SmsCodes {
  readonly #store: Store;

  constructor(store: Store) {
    this.#store = store;
    store.migrate('smsCodes', [
      `
      create table if not exists sms_codes (
        id integer primary key,
        mobile text not null,
        scene text not null,
        code text not null,
        sent_at integer not null,
        tries integer not null default 0,
        is_used integer not null default 0
      );
      create index if not exists sms_codes_of_number on sms_codes (mobile)`,
    ]);
  }

  send(mobile: string, scene: Scene): void {
    const now = Date.now();
    this.#store.run('delete from sms_codes where sent_at < ?', now - day);
    const unused = this.#store.all<SentCode>(
      'select * from sms_codes where mobile = ? and is_used = 0 order by id desc',
      mobile,
    );
    if (unused[0] && now - unused[0].sent_at < minute) {
      throw new Refusal(429, '验证码发送过于频繁，请稍后再试');
    }
    if (unused.length >= maxUnused) throw new Refusal(429, '今日获取验证码次数已达上限，请明天再试');
    const code = fixedCode ?? String(randomInt(1_000_000)).padStart(6, '0');
    this.#store.run(
      'insert into sms_codes (mobile, scene, code, sent_at) values (?, ?, ?, ?)',
      mobile,
      scene,
      code,
      now,
    );
    console.log(`短信验证码 ${maskMobile(mobile)}: ${code}`);
  }

  /** Refuses every code but the last one that was sent, and that one when it comes late or again. */
  use(mobile: string, scene: Scene, code: string): void {
    const sent = this.#store.get<SentCode>(
      'select * from sms_codes where mobile = ? and scene = ? order by id desc limit 1',
      mobile,
      scene,
    );
    if (!sent) throw new Refusal(400, '请先获取验证码');
    if (sent.is_used) throw new Refusal(400, '验证码已使用，请重新获取');
    if (Date.now() - sent.sent_at > codeLife) throw new Refusal(400, '验证码已过期，请重新获取');
    if (sent.tries >= maxTries) throw new Refusal(400, '验证码错误次数过多，请重新获取');
    if (sent.code !== code) {
      this.#store.run('update sms_codes set tries = tries + 1 where id = ?', sent.id);
      throw new Refusal(400, '验证码错误');
    }
    this.#store.run('update sms_codes set is_used = 1 where id = ?', sent.id);
  }
}

export const mobileField = v.pipe(v.string(), v.trim(), v.regex(/^1[3-9]\d{9}$/));

export const maskMobile = (mobile: string) => `${mobile.slice(0, 3)}****${mobile.slice(-4)}`;
