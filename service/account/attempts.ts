import type { HttpBindings } from '@hono/node-server';
import type { Context } from 'hono';
import { Refusal } from '../reply.ts';
import type { Service } from '../service.ts';
import { deviceOf } from '../sessions.ts';

const day = 24 * 3_600_000;

interface Limits {
  readonly message: string;
  readonly ofDevice: number;
  readonly ofAddress: number;
  readonly aboutOne?: {
    readonly ofAddress: number;
    /** Once so many attempts are about it, each address has just a few: strangers use up their own, not its owner's. */
    readonly many: number;
    readonly ofAddressAmongMany: number;
    readonly ofAll: number;
  };
}

/** How often a day people may try what strangers would try without end. */
const limits = {
  smsCode: {
    message: '今日获取验证码次数已达上限，请明天再试',
    ofDevice: 10,
    ofAddress: 100,
    aboutOne: { ofAddress: 10, many: 30, ofAddressAmongMany: 2, ofAll: 100 },
  },
  registrationCheck: { message: '查询过于频繁，请明天再试', ofDevice: 20, ofAddress: 100 },
  invitation: { message: '邀请码错误次数过多，请明天再试', ofDevice: 10, ofAddress: 100 },
} satisfies Readonly<Record<string, Limits>>;

type Kind = keyof typeof limits;

/**
 * Counts by device and by address, so that nobody uses up what others may do. A device's id is only its word: the
 * limit of its address holds where it takes a new one each time.
 */
export class Attempts {
  readonly #store: Service['store'];

  constructor({ store, every }: Service) {
    this.#store = store;
    store.migrate('attempts');
    every(day / 24, () => store.run('delete from attempts where made_at < ?', Date.now() - day));
  }

  /** Counts one, or refuses it. What it is about is known to be the sender's own: others' attempts don't hold it up. */
  count(context: Context, kind: Kind, about: string, isOwn = false): void {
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
  }

  /** Takes back what a device has tried with a thing, once it has succeeded. */
  forgive(context: Context, about: string): void {
    this.#store.run('delete from attempts where about = ? and device_id = ?', about, deviceOf(context).id);
  }
}

/** Where a request comes from: an address, or a whole network of the new kind, which one person can have alone. */
function addressOf(context: Context): string {
  const { remoteAddress = '' } = (context.env as HttpBindings).incoming.socket;
  const direct = remoteAddress.replace(/^::ffff:/, '');
  // A proxy on the same machine, such as one that adds HTTPS, tells who has asked it: last, behind what others claim.
  const isLocal = direct === '::1' || direct.startsWith('127.');
  const forwarded = isLocal ? context.req.header('X-Forwarded-For')?.split(',').at(-1)?.trim() : undefined;
  const address = forwarded ?? direct;
  if (!address.includes(':')) return address;
  const [head = [], tail = []] = address.split('::').map((part) => part.split(':'));
  const groups = [...head, ...Array.from({ length: 8 - head.length - tail.length }, () => '0'), ...tail];
  return groups.slice(0, 4).join(':');
}
