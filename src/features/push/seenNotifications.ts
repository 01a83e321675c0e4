import { asJsonMap } from '../../core/json.ts';
import { AppLogger } from '../../core/log.ts';
import { preferences } from '../../core/storage.ts';
import { currentPushEnvironment } from './pushEnvironment.ts';

const maxAgeMs = 7 * 24 * 3_600_000;
const maxIds = 5000;

const keyOf = (userId: number) => `push_seen_notification_ids_v2:${currentPushEnvironment()}:${userId}`;

/** Ids that couldn't be stored, kept in memory until the app closes. */
const unsaved = new Map<string, ReadonlyMap<string, number>>();

/**
 * Marks messages as seen, and returns those that are new. Remembers them across restarts, for all tabs, and for both
 * the socket and the SDK.
 */
export async function markSeen(userId: number, ids: readonly string[]): Promise<ReadonlySet<string>> {
  const key = keyOf(userId);
  return navigator.locks.request(`zenvo.${key}`, () => {
    const now = Date.now();
    const known = new Map([...readSeen(key), ...(unsaved.get(key) ?? [])]);
    const fresh = new Set(ids.filter((id) => !((known.get(id) ?? 0) >= now - maxAgeMs)));
    if (fresh.size === 0) return fresh;
    for (const id of fresh) known.set(id, now);
    const kept = [...known].filter(([, seenAt]) => seenAt >= now - maxAgeMs);
    const latest = kept.toSorted(([, one], [, other]) => one - other).slice(-maxIds);
    const text = JSON.stringify(latest.map(([id, seenAt]) => ({ id, seenAt })));
    preferences.set(key, text);
    if (preferences.getString(key) === text) unsaved.delete(key);
    else unsaved.set(key, new Map(latest));
    return fresh;
  });
}

function readSeen(key: string): ReadonlyMap<string, number> {
  const text = preferences.getString(key);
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
