/*
 * Reads user profiles, follow lists and the blacklist from the community service, and sends
 * follows and blocks to it. Each call goes through the request helpers of `BaseRepository` with a
 * parser that turns the raw answer into a typed value. Profiles are checked against one schema,
 * while blacklist entries are read leniently because their fields come under several names. The
 * calls share no state here, and callers use the single `PeopleRepository`.
 */
import * as v from 'valibot';
import { TrackingService } from '../../core/analytics.ts';
import { asJsonMap, parseIntLenient, textOrEmpty, type JsonMap } from '../../core/json.ts';
import { BaseRepository, parseDone, parseMap, parsePage, type Paging } from '../../data/repository.ts';
import { flag, integer, optionalText, text } from '../../data/schema.ts';
import { displayAuthorName, userBriefSchema } from '../../data/user.ts';

/**
 * Extends the brief user record, so a field added there appears here too. A `statusDetail` that is
 * null or absent becomes 'NORMAL'.
 */
const profileSchema = v.object({
  ...userBriefSchema.entries,
  gender: optionalText,
  birthday: optionalText,
  createdAt: optionalText,
  lastLoginAt: optionalText,
  workCount: integer,
  followingCount: integer,
  followerCount: integer,
  likeReceivedCount: integer,
  isZenvaIdModified: flag,
  following: flag,
  isSelf: flag,
  collectCount: integer,
  privateWorkCount: integer,
  pendingWorkCount: integer,
  rejectedWorkCount: integer,
  draftCount: integer,
  /** Whether the viewer has blocked them. */
  blacklistRelation: flag,
  status: optionalText,
  profileBackground: text,
  statusDetail: v.nullish(v.string(), 'NORMAL'),
});

export type UserProfile = Readonly<v.InferOutput<typeof profileSchema>>;

export const parseProfile = (data: unknown): UserProfile => v.parse(profileSchema, data);

/** An entry of the blacklist. */
export interface BlockedUser {
  /** Undefined if the service sent no usable id. */
  readonly id: number | undefined;
  readonly name: string;
  readonly avatarUrl: string;
}

function parseBlocked(data: JsonMap): BlockedUser {
  // The first of the three that is not null or undefined is used. Unreadable ids become 0, and 0
  // or less becomes undefined below, so callers must check the id before they use it.
  const id = parseIntLenient(data.id ?? data.userId ?? data.targetId) ?? 0;
  return {
    id: id > 0 ? id : undefined,
    name: displayAuthorName({ nickname: textOrEmpty(data.nickname) || textOrEmpty(data.name) }),
    avatarUrl: textOrEmpty(data.avatar) || textOrEmpty(data.avatarUrl),
  };
}

const users = '/api/v1/community/users';
const blacklist = '/api/v1/community/blacklist';

export type FollowListKind = 'following' | 'followers';

class PeopleCalls extends BaseRepository {
  getUserProfile(userId: number) {
    // Takes both `{ profile: {...} }` and a bare profile.
    return this.get(`${users}/${userId}/profile`, (data) => parseProfile(asJsonMap(data)?.profile ?? data));
  }

  /** Followed users, ordered by their latest work. */
  fetchFollowingUpdated(userId: number, page: Paging) {
    return this.getPage(`${users}/${userId}/following/updated`, parseProfile, page);
  }

  /** Latest first. */
  fetchFollows(userId: number, kind: FollowListKind, page: Paging) {
    return this.getPage(`${users}/${userId}/${kind}`, parseProfile, page);
  }

  /** Follows somebody, or stops following them. */
  toggleUserFollow(targetUserId: number) {
    return this.post(`${users}/follow`, readFollowing, { targetUserId }, { changes: `user ${targetUserId}` });
  }

  async addToBlacklist(targetUserId: number) {
    const changes = `user ${targetUserId}`;
    const result = await this.post(`${blacklist}/add`, parseDone, { targetUserId }, { changes });
    // Counts a block in the analytics only if the service also confirmed it in the data, not
    // merely because the request succeeded.
    if (result.success && result.data)
      TrackingService.track('user_block', { target_user_id: String(targetUserId) });
    return result;
  }

  async hasBlocked(targetUserId: number) {
    const parse = (data: unknown) => {
      // Just `true` and `1` count as blocked. An absent field reads as not blocked.
      const answer = asJsonMap(data)?.iBlockedHim;
      return answer === true || answer === 1;
    };
    return this.get(`${blacklist}/relation`, parse, { targetUserId });
  }

  /** Latest first. */
  fetchBlacklist(page: Paging) {
    const { limit, cursor = 0 } = page;
    const parse = (data: unknown) => {
      const { list, nextCursor } = parseMap(data);
      // A missing or unreadable cursor becomes 0, which the request below treats as no cursor.
      const numbered = parseIntLenient(nextCursor) ?? 0;
      return parsePage({ items: list, nextCursor: numbered }, parseBlocked);
    };
    // Sends `{ limit }` for the first page and, for example, `{ limit, cursor: 40 }` later.
    // Spreading `false` adds nothing.
    return this.get(`${blacklist}/list`, parse, { limit, ...(Number(cursor) > 0 && { cursor }) });
  }

  removeFromBlacklist(targetUserId: number) {
    const changes = `user ${targetUserId}`;
    return this.post(`${blacklist}/remove`, parseDone, { targetUserId }, { changes });
  }
}

export const PeopleRepository = new PeopleCalls();

function readFollowing(data: unknown): { readonly active: boolean } {
  // Accepts `{ following: true }` as well as a bare `true`. Anything else throws, even `1`, so an
  // unclear answer is never taken for a follow state.
  const following = asJsonMap(data)?.following ?? data;
  if (typeof following !== 'boolean') throw new TypeError('关注状态响应格式无效');
  return { active: following };
}
