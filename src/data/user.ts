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
  /** The public number by which people find each other. */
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
  /** Kept for the service, which alone knows what it means. */
  heracles: v.nullish(v.boolean(), null),
});

/** The signed-in user, as the service tells and the device keeps it. */
export type UserEntity = Readonly<v.InferOutput<typeof userSchema>>;

export const parseUser = (data: unknown): UserEntity => v.parse(userSchema, data);

export const emptyUser: UserEntity = parseUser({});

/** The signed-in user has blocked somebody, or no longer does. */
export const userBlockChanged = new AppEvent<{ readonly userId: number; readonly blocked: boolean }>(
  'UserBlockChangedEvent',
);

const followState = v.nullish(v.picklist(['none', 'followed', 'mutual']), 'none');

/** How the viewer follows somebody. */
export type FollowState = v.InferOutput<typeof followState>;

/** Somebody as the author of a work. */
export const userBriefSchema = v.object({
  id: requiredInteger,
  nickname: optionalText,
  avatar: optionalText,
  bio: optionalText,
  zenvaId: optionalText,
  followState,
});

/** The name to show for somebody, who may have none. */
export function displayAuthorName(author: { readonly nickname: string | null } | null | undefined): string {
  const name = author?.nickname?.trim() ?? '';
  return name === '' || name === '-' ? 'Zenvo创作者' : name;
}
