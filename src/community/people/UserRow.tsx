import { formatCountWan } from '../../core/format.ts';
import { openUserProfile } from '../../core/navigation.ts';
import { displayAuthorName } from '../../data/user.ts';
import { AvatarImage } from '../../ui/Avatar.tsx';
import { HighlightedKeywordText } from '../../ui/HighlightedText.tsx';
import { adaptiveValue, useLayout } from '../../ui/theme.ts';
import { UserFollowButton } from './FollowButton.tsx';
import type { UserProfile } from './people.ts';
import styles from './UserRow.module.css';

interface UserRowProps {
  readonly user: UserProfile;
  readonly isFollower?: boolean;
  /** What was searched for, marked in the name. */
  readonly keyword?: string;
}

/** Somebody in a list of people: opens their profile, and can be followed. */
export function UserRow({ user, isFollower, keyword = '' }: UserRowProps) {
  const size = adaptiveValue(useLayout(), 50, 60);
  const name = displayAuthorName(user);
  const open = () => void openUserProfile(user.id);
  return (
    <div className={styles.row}>
      <button className={styles.user} onClick={open}>
        <AvatarImage url={user.avatar ?? ''} size={size} />
        <span className={styles.texts}>
          <strong>
            <HighlightedKeywordText text={name} keyword={keyword} maxLines={1} />
          </strong>
          <span>粉丝：{formatCountWan(user.followerCount)}</span>
          <span>Zenvo号：{user.zenvaId || user.id}</span>
        </span>
      </button>
      {!user.isSelf && (
        <UserFollowButton
          userId={user.id}
          followState={user.followState}
          isFollower={isFollower ?? false}
          isOutlined
        />
      )}
    </div>
  );
}
