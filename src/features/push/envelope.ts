import { asJsonMap, textOrEmpty, type JsonMap } from '../../core/json.ts';

const channels = ['websocket', 'aliyun'] as const;
const types = [
  'comment',
  'reply',
  'like',
  'collect',
  'favorite',
  'follow',
  'activity',
  'milestone',
  'system',
  'role',
] as const;

/** A push message, from the socket or the SDK. */
export interface PushEnvelope {
  readonly notificationId: string;
  readonly deliveryId: number;
  readonly eventId: string;
  readonly type: (typeof types)[number];
  readonly channel: (typeof channels)[number];
  readonly title: string;
  readonly body: string;
  readonly targetType: string;
  readonly targetId: string;
  readonly actorId: string;
  readonly relatedWorkId: string;
  readonly roleId: string;
  readonly commentId: string;
  readonly parentCommentId: string;
  readonly jumpType: string;
  readonly jumpUrl: string;
  readonly deepLink: string;
  readonly iconUrl: string;
  readonly imageUrl: string;
  readonly createdAt: string;
  /** When the message becomes outdated, in milliseconds since 1970. */
  readonly expire: number | undefined;
  readonly payload: JsonMap;
}

const fail = (key: string, rule: string) => new TypeError(`PushEnvelope.${key} ${rule}`);

/** Returns the first value that isn't empty. */
function pick(data: JsonMap, keys: readonly string[], allowsNumbers: boolean, prefix = ''): string {
  for (const key of keys) {
    const value = data[key] ?? undefined;
    if (value === undefined) continue;
    if (typeof value !== 'string' && !(allowsNumbers && typeof value === 'number')) {
      throw fail(prefix + key, allowsNumbers ? '必须是字符串或数字' : '必须是字符串');
    }
    const text = String(value).trim();
    if (text !== '') return text;
  }
  return '';
}

function required(data: JsonMap, key: string): string {
  const text = typeof data[key] === 'string' ? data[key].trim() : '';
  if (text === '') throw fail(key, '必须是非空字符串');
  return text;
}

/** Some senders write "target_type" for "targetType". */
const spellings = (name: string) => [name, name.replaceAll(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`)];
const imageKeys = [...spellings('imageUrl'), ...spellings('coverUrl')];

/** Reads a message from the socket. Throws if a field is invalid. */
export function parsePushEnvelope(data: JsonMap): PushEnvelope {
  const text = (name: string) => pick(data, spellings(name), false);
  const id = (...names: readonly string[]) => pick(data, names.flatMap(spellings), true);
  const notificationId = required(data, 'notificationId');
  const { deliveryId } = data;
  if (typeof deliveryId !== 'number' || !Number.isSafeInteger(deliveryId) || deliveryId <= 0) {
    throw fail('deliveryId', '必须是正整数');
  }
  const givenType = required(data, 'type');
  const type = types.find((name) => name === givenType);
  if (!type) throw fail('type', '不是支持的站内事件类型');
  const givenChannel = required(data, 'channel');
  const channel = channels.find((name) => name === givenChannel);
  if (!channel) throw fail('channel', `不是支持的Push通道: ${givenChannel}`);
  const payload = readPayload(data.payload);
  return {
    notificationId,
    deliveryId,
    type,
    channel,
    eventId: id('eventId'),
    title: text('title'),
    body: text('body'),
    targetType: id('targetType'),
    targetId: id('targetId'),
    actorId: id('actorId'),
    relatedWorkId: id('relatedWorkId'),
    roleId: id('roleId', 'relatedRoleId'),
    commentId: id('commentId', 'relatedCommentId'),
    parentCommentId: id('parentCommentId'),
    jumpType: text('jumpType'),
    jumpUrl: text('jumpUrl'),
    deepLink: text('deepLink'),
    iconUrl: text('iconUrl'),
    imageUrl: pick(data, imageKeys, false) || pick(payload, imageKeys, false),
    createdAt: text('createdAt'),
    expire: readExpiry('expire' in data ? data.expire : data.expireAt),
    payload,
  };
}

function readPayload(value: unknown): JsonMap {
  const payload = asJsonMap(value ?? {});
  if (!payload) throw fail('payload', '必须是对象');
  for (const key of ['jump_type', 'jump_url']) pick(payload, [key], false, 'payload.');
  const ids = ['related_work_id', 'related_comment_id', 'parent_comment_id', 'related_role_id', 'role_id'];
  for (const key of ids) pick(payload, [key], true, 'payload.');
  return payload;
}

/** Smaller timestamps are in seconds. */
const leastMilliseconds = 1e11;

function readExpiry(value: unknown): number | undefined {
  if (value === null || value === undefined) return undefined;
  if (typeof value !== 'string' && typeof value !== 'number')
    throw fail('expire', '必须是时间字符串或时间戳');
  const isInSeconds = typeof value === 'number' && Math.abs(value) < leastMilliseconds;
  const time = new Date(isInSeconds ? value * 1000 : value).getTime();
  if (Number.isNaN(time)) throw fail('expire', '不是有效时间');
  return time;
}

/** Accepts an object, or JSON text. */
function decode(value: unknown): JsonMap {
  return asJsonMap(typeof value === 'string' && value !== '' ? JSON.parse(value) : value) ?? {};
}

/** Reads a message from the SDK, which spreads fields over several objects. Returns `undefined` without valid ids. */
export function parseAliyunPayload(top: JsonMap): PushEnvelope | undefined {
  const extras = decode(top.extras ?? top.extraMap);
  const payload = decode(top.payload ?? extras.payload);
  const all: JsonMap = { ...payload, ...extras, ...top };
  const alert = asJsonMap(all.aps)?.alert;
  const { title, body } = asJsonMap(alert) ?? {};
  const first = (...values: readonly unknown[]) =>
    values.map(String).find((_, index) => ['string', 'number'].includes(typeof values[index])) ?? '';

  const notificationId = textOrEmpty(all.notificationId ?? all.notification_id);
  const deliveryId = Number(textOrEmpty(all.deliveryId ?? all.delivery_id));
  if (notificationId === '' || !Number.isSafeInteger(deliveryId) || deliveryId < 1) return undefined;
  return parsePushEnvelope({
    ...all,
    notificationId,
    deliveryId,
    channel: 'aliyun',
    type: textOrEmpty(all.type ?? all.pushType ?? 'system'),
    title: first(all.title, all.notificationTitle, title),
    body: first(all.body, all.summary, all.content, body, alert),
    expire: all.expireAt ?? all.expiresAt,
    payload: { ...payload, ...extras },
  });
}
