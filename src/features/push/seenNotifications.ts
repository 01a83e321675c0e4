import { asJsonMap } from '../../core/json.ts';
import { AppLogger } from '../../core/log.ts';
import { SpUtil } from '../../core/storage.ts';
import { currentPushEnvironment } from './pushEnvironment.ts';

const life = 7 * 24 * 3_600_000;
const mostIds = 5000;

const keyOf = (userId: number) => `push_seen_notification_ids_v2:${currentPushEnvironment()}:${userId}`;

/** What couldn't be written still counts until the app ends. */
const unwritten = new Map<string, ReadonlyMap<string, number>>();

/**
 * Takes messages down as seen, and answers which of them nobody has seen before: not by the other way on which
 * messages come, not in another tab, and not before a restart.
 */
export async function markSeen(userId: number, ids: readonly string[]): Promise<ReadonlySet<string>> {
  const key = keyOf(userId);
  return navigator.locks.request(`zenvo.${key}`, () => {
    const now = Date.now();
    const known = new Map([...readSeen(key), ...(unwritten.get(key) ?? [])]);
    const fresh = new Set(ids.filter((id) => !((known.get(id) ?? 0) >= now - life)));
    if (fresh.size === 0) return fresh;
    for (const id of fresh) known.set(id, now);
    const kept = [...known].filter(([, seenAt]) => seenAt >= now - life);
    const latest = kept.toSorted(([, one], [, other]) => one - other).slice(-mostIds);
    const text = JSON.stringify(latest.map(([id, seenAt]) => ({ id, seenAt })));
    SpUtil.set(key, text);
    if (SpUtil.getString(key) === text) unwritten.delete(key);
    else unwritten.set(key, new Map(latest));
    return fresh;
  });
}

function readSeen(key: string): ReadonlyMap<string, number> {
  const text = SpUtil.getString(key);
  if (text === '') return new Map();
  try {
    const records: unknown = JSON.parse(text);
    if (!Array.isArray(records)) throw new TypeError('去重记录必须是数组');
    return new Map(
      records.flatMap((record) => {
        const { id, seenAt } = asJsonMap(record) ?? {};
        return typeof id === 'string' && id !== '' && Number.isInteger(seenAt)
          ? [[id, seenAt as number]]
          : [];
      }),
    );
  } catch (error) {
    AppLogger.warning(`[前台推送去重][seenNotifications] 本地记录损坏，按空记录恢复: ${String(error)}`);
    return new Map();
  }
}
