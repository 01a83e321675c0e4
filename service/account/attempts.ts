import type { Context } from 'hono';
import { Refusal } from '../reply.ts';
import type { Service } from '../service.ts';
import { deviceOf } from '../sessions.ts';
import { day, hour } from '../times.ts';
import { addressOf } from './sender.ts';

interface Limits {
  readonly message: string;
  readonly ofDevice: number;
  readonly ofAddress: number;
  /** For attempts about the same thing, such as one phone number. */
  readonly aboutOne?: {
    readonly ofAll: number;
    readonly ofAddress: number;
    /** After this many, each address gets only a few, so that strangers can't use up the owner's share. */
    readonly many: number;
    readonly ofAddressAmongMany: number;
  };
}

/** Daily limits for actions that could be abused. */
const limits = {
  smsCode: {
    message: '今日获取验证码次数已达上限，请明天再试',
    ofDevice: 10,
    ofAddress: 2000,
    aboutOne: { ofAll: 100, ofAddress: 10, many: 30, ofAddressAmongMany: 2 },
  },
  registrationCheck: { message: '查询过于频繁，请明天再试', ofDevice: 20, ofAddress: 100 },
  invitation: { message: '邀请码错误次数过多，请明天再试', ofDevice: 10, ofAddress: 100 },
} satisfies Readonly<Record<string, Limits>>;

type Kind = keyof typeof limits;

/**
 * Limits attempts by device and by address, so that nobody uses up the share of others. Devices choose their ids
 * themselves, so the limit by address catches those that keep changing theirs.
 */
export class Attempts {
  readonly #store: Service['store'];

  constructor({ store, every }: Service) {
    this.#store = store;
    store.migrate('attempts');
    every(hour, () => store.run('delete from attempts where made_at < ?', Date.now() - day));
  }

  /**
   * Counts an attempt, or refuses it. Returns how many this address has made today.
   *
   * Pass `isOwn` if `about`, such as a phone number, is known to be the sender's own: then the attempts of others don't
   * matter.
   */
  count(context: Context, kind: Kind, about: string, isOwn = false): number {
    const { message, ofDevice, ofAddress, aboutOne }: Limits = limits[kind];
    const [deviceId, address, now] = [deviceOf(context).id, addressOf(context), Date.now()];
    const made = this.#store.get<Readonly<Record<'device' | 'address' | 'addressAboutOne' | 'one', number>>>(
      `select count(*) filter (where device_id = ?1) as device,
         count(*) filter (where address = ?2) as address,
         count(*) filter (where address = ?2 and about = ?3) as addressAboutOne,
         count(*) filter (where about = ?3) as one
       from attempts where (device_id = ?1 or address = ?2 or about = ?3) and kind = ?4 and made_at > ?5`,
      deviceId,
      address,
      about,
      kind,
      now - day,
    )!;
    const isTooMuchAboutOne =
      aboutOne !== undefined &&
      (made.one >= aboutOne.ofAll ||
        made.addressAboutOne >=
          (made.one >= aboutOne.many ? aboutOne.ofAddressAmongMany : aboutOne.ofAddress));
    const isTooMuch = made.device >= ofDevice || (!isOwn && (made.address >= ofAddress || isTooMuchAboutOne));
    if (isTooMuch) throw new Refusal(429, message);
    this.#store.run('insert into attempts values (?, ?, ?, ?, ?)', kind, about, deviceId, address, now);
    return made.address;
  }

  /** Forgets a device's attempts after it has succeeded. */
  forgive(context: Context, about: string): void {
    this.#store.run('delete from attempts where about = ? and device_id = ?', about, deviceOf(context).id);
  }
}
