import * as v from 'valibot';
import { TrackingService } from '../../core/analytics.ts';
import { asJsonMap } from '../../core/format.ts';
import { BaseRepository, parseDone, type Cursor } from '../../data/repository.ts';
import { flag, integer, optionalText, text } from '../../data/schema.ts';
import { userBriefSchema } from '../../data/user.ts';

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

/** Somebody as others see them. */
export type UserProfile = Readonly<v.InferOutput<typeof profileSchema>>;

export const parseProfile = (data: unknown): UserProfile => v.parse(profileSchema, data);

const users = '/api/v1/community/users';

export type FollowListKind = 'following' | 'followers';

/** Every call to the service about other people. */
class PeopleCalls extends BaseRepository {
  getUserProfile(userId: number) {
    return this.get(`${users}/${userId}/profile`, (data) => parseProfile(asJsonMap(data)?.profile ?? data));
  }

  /** Those whom somebody follows and who have published something lately. */
  fetchFollowingUpdated(
    userId: number,
    page: { readonly cursor?: Cursor | undefined; readonly limit: number },
  ) {
    return this.getPage(`${users}/${userId}/following/updated`, parseProfile, page);
  }

  /** Those whom somebody follows, or who follow them; the latest first. */
  fetchFollows(
    userId: number,
    kind: FollowListKind,
    page: { readonly cursor?: Cursor | undefined; readonly limit: number },
  ) {
    return this.getPage(`${users}/${userId}/${kind}`, parseProfile, page);
  }

  /** Turns it over whether the signed-in person follows somebody, and answers how it then is. */
  toggleUserFollow(targetUserId: number) {
    return this.post(`${users}/follow`, readFollowing, { targetUserId });
  }

  async addToBlacklist(targetUserId: number) {
    const result = await this.post('/api/v1/community/blacklist/add', parseDone, { targetUserId });
    if (result.success && result.data) TrackingService.track('user_block', { target_user_id: targetUserId });
    return result;
  }

  /** Whether the signed-in person has blocked somebody. */
  async hasBlocked(targetUserId: number) {
    const parse = (data: unknown) => [true, 1].includes(asJsonMap(data)?.iBlockedHim as true);
    return this.get('/api/v1/community/blacklist/relation', parse, { targetUserId });
  }

  removeFromBlacklist(targetUserId: number) {
    return this.post('/api/v1/community/blacklist/remove', parseDone, { targetUserId });
  }
}

export const PeopleRepository = new PeopleCalls();

function readFollowing(data: unknown): boolean {
  const following = asJsonMap(data)?.following ?? data;
  if (typeof following !== 'boolean') throw new TypeError('关注状态响应格式无效');
  return following;
}
