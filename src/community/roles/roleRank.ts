import { currentUserIdProvider } from '../../account/session/authController.ts';
import { asJsonMap, parseIntLenient, textOrEmpty, type JsonMap } from '../../core/json.ts';
import { controllerProvider, family } from '../../core/state.ts';
import { PagedListController, type PagedListState } from '../../data/pagedList.ts';
import { BaseRepository, parseMap, type ApiResult, type CursorPage } from '../../data/repository.ts';

/* The ranking of popular roles. The service uses several names for the same field. */

export interface RoleRankEntry {
  readonly roleId: string;
  /** Starts at 1; 0 if the service doesn't say. */
  readonly rank: number;
  readonly heat: number;
  readonly name: string;
  readonly oneLiner: string;
  readonly ownerName: string;
  readonly avatarUrl: string;
}

type RoleRankPeriod = 'week' | 'month' | 'total';

/** The first non-empty value among these keys. */
const pick = (map: JsonMap | undefined, ...keys: readonly string[]) =>
  keys.map((key) => map?.[key]).find((value) => value !== undefined && value !== null);

function urlOf(value: unknown): string {
  const media = asJsonMap(value);
  return textOrEmpty(media ? pick(media, 'url', 'source', 'coverUrl', 'objectKey') : value);
}

const isFilm = (media: unknown) => asJsonMap(media)?.mediaType === 'video';

/** Candidates for the cover, best first; films only offer their cover. */
function picturesOf(role: JsonMap): readonly unknown[] {
  const given = role.media ?? role.mediaAssets;
  const media: readonly unknown[] = Array.isArray(given) ? given : [];
  return [
    pick(role, 'avatarUrl', 'avatar_url', 'roleAvatar', 'roleAvatarUrl'),
    pick(role, 'coverAsset', 'coverUrl', 'cover', 'imageUrl'),
    ...media.filter((item) => !isFilm(item)),
    role.threeView,
    ...media.filter(isFilm).map((film) => asJsonMap(film)?.coverUrl),
  ];
}

/** Undefined if the item names no role. */
function readRoleRankEntry(item: JsonMap): RoleRankEntry | undefined {
  const role = asJsonMap(pick(item, 'role', 'roleSummary', 'role_summary')) ?? item;
  const text = (...keys: readonly string[]) => textOrEmpty(pick(role, ...keys));
  const roleId = text('roleId', 'id', 'role_id');
  if (roleId === '') return undefined;
  const heat =
    pick(item, 'score', 'heatScore', 'heat', 'value') ??
    pick(role, 'heatCount', 'heatScore', 'heat') ??
    pick(asJsonMap(role.stats), 'heatCount', 'heatScore', 'heat');
  return {
    roleId,
    rank: parseIntLenient(pick(item, 'rank', 'ranking', 'position', 'rankNo')) ?? 0,
    heat: parseIntLenient(heat) ?? 0,
    name: text('name', 'roleName', 'role_name') || '未命名角色',
    oneLiner: text('oneLiner', 'intro', 'description'),
    ownerName: text('ownerNickname', 'ownerName', 'nickname', 'authorName'),
    avatarUrl:
      picturesOf(role)
        .map(urlOf)
        .find((url) => url !== '') ?? '',
  };
}

/** Drops duplicates. */
export function readRankEntries(list: unknown): readonly RoleRankEntry[] {
  if (!Array.isArray(list)) return [];
  const entries = list.flatMap((item) => readRoleRankEntry(asJsonMap(item) ?? {}) ?? []);
  return [...new Map(entries.map((entry) => [entry.roleId, entry])).values()];
}

const limit = 30;

class RankCalls extends BaseRepository {
  fetchRoleRank(period: RoleRankPeriod): Promise<ApiResult<CursorPage<RoleRankEntry>>> {
    const parse = (data: unknown) => {
      const reply = parseMap(data);
      const container = asJsonMap(pick(reply, 'data', 'result')) ?? reply;
      const items = pick(container, 'items', 'list', 'rankings', 'roles') ?? reply.data;
      const generatedAt = pick(container, 'generatedAt', 'updatedAt', 'updated_at', 'updateTime');
      return { items: readRankEntries(items).slice(0, limit), nextCursor: 0, body: { generatedAt } };
    };
    return this.get('/api/v2/community/search/role-rank', parse, { period, limit });
  }
}

const repository = new RankCalls();

/** How long a ranking is kept after its page closes, so that it shows at once next time. */
const keptForMs = 300_000;

class RoleRankController extends PagedListController<RoleRankEntry> {
  readonly #period: RoleRankPeriod;

  constructor(period: RoleRankPeriod) {
    super({
      tag: '角色榜',
      name: 'RoleRankController',
      subject: `周期: ${period}`,
      refreshFailure: '刷新失败，请重试',
    });
    this.#period = period;
  }

  override build(): PagedListState<RoleRankEntry> {
    this.ref.watch(currentUserIdProvider);
    return super.build();
  }

  protected override fetchPage(): Promise<ApiResult<CursorPage<RoleRankEntry>>> {
    return repository.fetchRoleRank(this.#period);
  }

  protected override itemsOf({ items }: CursorPage<RoleRankEntry>): readonly RoleRankEntry[] {
    setTimeout(this.ref.hold(), keptForMs);
    return items;
  }

  protected override keyOf({ roleId }: RoleRankEntry): string {
    return roleId;
  }
}

export const roleRankControllerProvider = family((period: RoleRankPeriod) =>
  controllerProvider(`roleRankControllerProvider(${period})`, () => new RoleRankController(period)),
);
