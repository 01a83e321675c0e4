/*
 * Merges the users row, the bound identities, the work totals and the picture addresses into one
 * plain object. Stored picture keys become URLs for the current request, and the mobile number
 * leaves only in masked form. The profile routes call it after their update, so the answer shows
 * what is now stored.
 */
import type { Context } from 'hono';
import { workTotals } from '../community/workRecords.ts';
import { isRestricted } from '../users.ts';
import type { Accounts } from './accounts.ts';
import { maskMobile } from './smsCodes.ts';

/** The account as only its owner may see it. */
export function ownRecord(context: Context, accounts: Accounts, userId: number) {
  const { users, identities, uploads } = accounts;
  const user = users.find(userId)!;
  const bound = new Map(identities.of(userId).map((identity) => [identity.kind, identity]));
  const mobile = bound.get('MOBILE')?.key;
  // An empty key comes back as it is, so no URL is made for a picture that was never set.
  const urlOf = (key: string) => key && uploads.urlOf(context, key);
  // Null makes the remaining seconds below 0. Otherwise they are rounded up: 1.2 seconds left are
  // reported as 2.
  const end = isRestricted(user) ? user.banned_until : null;
  return {
    id: userId,
    nickname: user.nickname,
    avatar: urlOf(user.avatar),
    status: isRestricted(user) ? 'BANNED' : 'active',
    statusDetail: isRestricted(user) ? 'BANNED' : 'NORMAL',
    banReason: isRestricted(user) ? user.ban_reason : null,
    estimatedUnbanAt: end,
    banRemainingSeconds: end === null ? 0 : Math.ceil((Date.parse(end) - Date.now()) / 1000),
    bio: user.bio,
    gender: user.gender,
    birthday: user.birthday,
    createdAt: user.created_at,
    lastLoginAt: user.last_login_at,
    zenvaId: user.zenva_id,
    isZenvaIdModified: user.has_chosen_zenva_id === 1,
    profileBackground: urlOf(user.background),
    followingCount: user.following_count,
    followerCount: user.follower_count,
    ...workTotals(accounts, userId),
    hasBoundPhone: mobile !== undefined,
    maskedPhone: mobile === undefined ? null : maskMobile(mobile),
    hasBoundWechat: bound.has('WECHAT'),
    wechatNickname: bound.get('WECHAT')?.name ?? null,
    hasBoundQq: bound.has('QQ'),
    qqNickname: bound.get('QQ')?.name ?? null,
  };
}
