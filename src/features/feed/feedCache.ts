import { asJsonMap, type JsonMap } from '../../core/json.ts';
import { debugPrint } from '../../core/log.ts';
import { StorageBox } from '../../core/storage.ts';
import { apiBaseUrl } from '../../data/server.ts';

/*
 * Caches the first page of each home feed by account, to show until the service answers. Guests have a cache too, which
 * also serves users who have just signed in.
 */

export type HomeFeedType = 'latest' | 'recommend' | 'follow';

const boxOf = (userId: number | undefined) => new StorageBox(`feed_cache_${userId ?? 'guest'}`);

const isPublic = (type: HomeFeedType) => type !== 'follow';

const maxItems = 20;

export async function readFeed(userId: number | undefined, type: HomeFeedType): Promise<JsonMap | undefined> {
  try {
    const own = await read(userId, type);
    return own ?? (isPublic(type) ? await read(undefined, type) : undefined);
  } catch (error) {
    debugPrint(`[FeedCacheStorage] 预加载缓存失败: ${String(error)}`);
    return undefined;
  }
}

/** Ids differ between servers, so each server has its own cache. */
async function read(userId: number | undefined, type: HomeFeedType): Promise<JsonMap | undefined> {
  const page = asJsonMap(await boxOf(userId).get(type));
  return page?.server === apiBaseUrl() ? page : undefined;
}

export async function saveFeed(userId: number | undefined, type: HomeFeedType, page: JsonMap): Promise<void> {
  try {
    const items = (page.items as readonly JsonMap[]).slice(0, maxItems);
    const kept = { ...page, server: apiBaseUrl() };
    if (userId !== undefined) await boxOf(userId).put(type, { ...kept, items });
    if (isPublic(type))
      await boxOf(undefined).put(type, { ...kept, items: items.filter(isOpen).map(asGuest) });
  } catch (error) {
    debugPrint(`[FeedCacheStorage] 保存缓存失败: ${String(error)}`);
  }
}

/** Works under review are only visible to their author. */
const isOpen = ({ auditStatus }: JsonMap) => auditStatus === 1;

const asGuest = (item: JsonMap): JsonMap => ({ ...item, liked: false, collected: false });
