import * as v from 'valibot';
import { AppEvent } from '../core/events.ts';
import { flag, integer, optionalText, requiredInteger, text } from './schema.ts';

export const userSchema = v.object({
  id: integer,
  nickname: text,
  avatar: text,
  status: v.nullish(v.string(), 'active'),
  bio: text,
  gender: text,
  birthday: text,
  createdAt: text,
  lastLoginAt: text,
  /** The public id that people search for. */
  zenvaId: text,
  isZenvaIdModified: flag,
  followingCount: integer,
  followerCount: integer,
  likeReceivedCount: integer,
  workCount: integer,
  banReason: optionalText,
  estimatedUnbanAt: optionalText,
  banRemainingSeconds: integer,
  profileBackground: text,
  statusDetail: v.nullish(v.string(), 'NORMAL'),
  hasBoundPhone: flag,
  maskedPhone: optionalText,
  hasBoundWechat: flag,
  wechatNickname: optionalText,
  hasBoundQq: flag,
  qqNickname: optionalText,
  /** Only the service knows what it means. */
  heracles: v.nullish(v.boolean(), null),
});

/** The signed-in user, as the service sends it and the device stores it. */
export type UserEntity = Readonly<v.InferOutput<typeof userSchema>>;

export const parseUser = (data: unknown): UserEntity => v.parse(userSchema, data);

export const emptyUser: UserEntity = parseUser({});

/** The signed-in user has blocked or unblocked somebody. */
export const userBlockChanged = new AppEvent<{ readonly userId: number; readonly blocked: boolean }>(
  'UserBlockChangedEvent',
);

const followState = v.nullish(v.picklist(['none', 'followed', 'mutual']), 'none');

/** Whether the viewer follows somebody; "mutual" if they follow back. */
export type FollowState = v.InferOutput<typeof followState>;

/** A user as shown beside their works. */
export const userBriefSchema = v.object({
  id: requiredInteger,
  nickname: optionalText,
  avatar: optionalText,
  bio: optionalText,
  zenvaId: optionalText,
  followState,
});

/** Some users have no name. */
export function displayAuthorName(author: { readonly nickname: string | null } | null | undefined): string {
  const name = author?.nickname?.trim() ?? '';
  return name === '' || name === '-' ? 'Zenvo创作者' : name;
}
