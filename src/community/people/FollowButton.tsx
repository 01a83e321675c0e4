import dialogPicture from '../../assets/dialog-logout.svg';
import type { FollowState } from '../../data/user.ts';
import { AppButton } from '../../ui/AppButton.tsx';
import { ImagePlaceholder } from '../../ui/AppImage.tsx';
import { showConfirmDialog } from '../../ui/dialogs.tsx';
import { useSelected } from '../../ui/hooks.ts';
import styles from './FollowButton.module.css';
import { followControllerProvider, guardedToggleFollow } from './follow.ts';

interface FollowButtonProps {
  /** The user's name, for screen readers. */
  readonly name: string;
  readonly state: FollowState;
  readonly onTap?: (() => unknown) | undefined;
  readonly isLoading?: boolean;
  /** For rows of lists and for the author bar of a work. */
  readonly isCompact?: boolean;
  /** Draws an outline instead of a filled button while not following. */
  readonly isOutlined?: boolean;
  /** For use on a picture, as at the top of a profile. */
  readonly isOnDark?: boolean;
  /** The text while not following. */
  readonly label?: string;
  readonly width?: number;
  readonly height?: number;
}

/** Asks for confirmation before unfollowing. */
function FollowButton({
  name,
  state,
  onTap,
  isLoading = false,
  isCompact = false,
  isOutlined = false,
  isOnDark = false,
  label = '关注',
  ...given
}: FollowButtonProps) {
  const text = { none: label, followed: '已关注', mutual: '互相关注' }[state];
  const size = isOnDark
    ? { width: 100, height: 32, fontSize: 13 }
    : isCompact || isOutlined
      ? { width: 80, height: 28, fontSize: 12 }
      : { width: text.length <= 3 || isLoading ? 88 : 100, height: 36, fontSize: 14, fontWeight: 600 };
  const { width, height } = { ...size, ...given };
  if (isLoading) {
    return (
      <span className={styles.loading} role="status" style={{ width, height }}>
        <ImagePlaceholder />
      </span>
    );
  }
  const tap = async () => {
    const isSure =
      state === 'none' ||
      (await showConfirmDialog({
        picture: dialogPicture,
        content: '确定不再关注该用户吗？',
        cancelButtonType: 'light',
      }));
    if (isSure) await onTap?.();
  };
  return (
    <AppButton
      {...size}
      name={`${text}，${name}`}
      width={width}
      height={height}
      cornerRadius={height / 2}
      type={state === 'none' ? (isOutlined ? 'outline' : 'primary') : isOnDark ? 'glass' : 'outlineDark'}
      enabled={onTap !== undefined}
      onTap={tap}
    >
      {text}
    </AppButton>
  );
}

interface UserFollowButtonProps extends Omit<FollowButtonProps, 'state' | 'onTap' | 'isLoading'> {
  readonly userId: number;
  /** From the user's record, until something newer is known. */
  readonly followState: FollowState;
  /** Set if they follow the signed-in user, as in the list of followers. */
  readonly isFollower?: boolean;
}

/** Follows a user. All buttons for the same user change together. */
export function UserFollowButton({
  userId,
  followState,
  isFollower = false,
  ...look
}: UserFollowButtonProps) {
  const entry = useSelected(followControllerProvider, (all) => all.get(userId));
  // Both directions must show as mutual, whichever came first.
  const followed = isFollower || followState === 'mutual' ? 'mutual' : 'followed';
  const state = entry ? (entry.value.following ? followed : 'none') : followState;
  return (
    <FollowButton
      {...(isFollower && { label: '回关' })}
      {...look}
      state={state}
      isLoading={entry !== undefined && entry.pending.length > 0}
      onTap={() => guardedToggleFollow(userId, state !== 'none')}
    />
  );
}
