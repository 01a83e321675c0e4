import { openLocation, pageLink, routeLocation } from '../core/navigation.ts';

/** Closes with true once somebody has signed in. */
export const loginPage = pageLink<undefined, true>('/login');

/** Tells who already holds what somebody wants to bind: a phone number, or the account of a social app. */
export const openBindFailure = (
  type: 'phone' | 'wechat' | 'qq' | 'douyin',
  holder: Readonly<{ nickname: string; avatar: string; name: string }> | null,
  target = '',
) => {
  const { nickname, avatar, name } = holder ?? { nickname: '', avatar: '', name: '' };
  return openLocation(
    routeLocation('/bind-failure', { type, nickname, avatar, name, 'target-value': target }),
  );
};
