import { parseProfile, type UserProfile } from '../../community/people/people.ts';
import { parseRole, type RoleListItem } from '../../community/roles/roles.ts';
import { parseWork, type Work } from '../../community/works/works.ts';
import { asJsonMap, parseIntLenient, textOrEmpty, type JsonMap } from '../../core/json.ts';

/*
 * Turns search results into works, people and roles. The search service uses several names for the same field. Results
 * without an id are skipped.
 */

/** All fields with a value; snake_case names also in camelCase. */
function fieldsOf(hit: JsonMap): JsonMap {
  const all = { ...(asJsonMap(hit.data) ?? asJsonMap(hit.item)), ...hit };
  const given = Object.entries(all).filter(([, value]) => value !== null && value !== undefined);
  const plain = (key: string) => key.replaceAll(/_([a-z])/g, (_, letter: string) => letter.toUpperCase());
  return {
    ...Object.fromEntries(given.map(([key, value]) => [plain(key), value])),
    ...Object.fromEntries(given),
  };
}

/** Defaults for fields that works have but hits may lack. */
const plainWork = { type: 1, title: '', coverUrl: '', createdAt: '', updatedAt: '' };

export function readWorkHit(hit: JsonMap): Work | undefined {
  const work = fieldsOf(hit);
  const id = parseIntLenient(work.id ?? work.workId ?? work.postId) ?? 0;
  if (id < 1) return undefined;
  const userId = parseIntLenient(work.userId ?? work.authorId ?? asJsonMap(work.author)?.id) ?? 0;
  const author = work.author ?? { id: userId, nickname: work.authorName, avatar: work.authorAvatarUrl };
  return parseWork({ ...plainWork, ...work, id, userId, author, liked: work.liked ?? work.isLiked });
}

export function readPersonHit(hit: JsonMap): UserProfile | undefined {
  const user = fieldsOf(hit);
  const id = parseIntLenient(user.id ?? user.userId) ?? 0;
  if (id < 1) return undefined;
  const following = user.isFollowed ?? user.following ?? user.followed;
  return parseProfile({
    ...user,
    id,
    nickname: user.nickname ?? user.name,
    avatar: user.avatarUrl ?? user.avatar,
    bio: user.bio ?? user.description,
    following,
    followState: user.followState ?? (following === true ? 'followed' : 'none'),
  });
}

const hasItems = (list: unknown) => Array.isArray(list) && list.length > 0;

export function readRoleHit(hit: JsonMap): RoleListItem | undefined {
  const role = fieldsOf(hit);
  const roleId = textOrEmpty(role.roleId ?? role.id);
  if (roleId === '') return undefined;
  return parseRole({
    ...role,
    roleId,
    ownerId: parseIntLenient(role.ownerId),
    name: role.name ?? role.title,
    ownerNickname: role.ownerNickname ?? role.ownerName,
    ownerAvatar: role.ownerAvatar ?? role.ownerAvatarUrl,
    avatarUrl: role.avatarUrl ?? role.avatar,
    media: hasItems(role.media) || !role.coverUrl ? role.media : [{ mediaType: 'image', url: role.coverUrl }],
    // The counts are either in `stats` or next to the name.
    stats: { ...asJsonMap(role.stats), ...role },
  });
}
