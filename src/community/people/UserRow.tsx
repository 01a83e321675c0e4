import type { ReactNode } from 'react';
import { formatCountWan } from '../../core/format.ts';
import { displayAuthorName } from '../../data/user.ts';
import { AvatarImage } from '../../ui/Avatar.tsx';
import { HighlightedKeywordText } from '../../ui/HighlightedText.tsx';
import { adaptiveValue, useLayout } from '../../ui/theme.ts';
import { openUserProfile } from '../pageLinks.ts';
import { UserFollowButton } from './FollowButton.tsx';
import { useFollowerCount } from './follow.ts';
import { useNameAndAvatar } from './nameAndAvatar.ts';
import type { UserProfile } from './people.ts';
import styles from './UserRow.module.css';

interface PersonRowProps {
  readonly id: number;
  readonly avatarUrl: string | null;
  readonly name: ReactNode;
  /** Shown below the name. */
  readonly details?: ReactNode;
  /** Buttons on the right. */
  readonly children: ReactNode;
}

/** A row in a list of people; a tap opens the profile. */
export function PersonRow({ id, avatarUrl, name, details, children }: PersonRowProps) {
  return (
    <div className={styles.row}>
      <button className={styles.user} onClick={() => void openUserProfile(id)}>
        <AvatarImage url={avatarUrl ?? ''} size={adaptiveValue(useLayout(), 50, 60)} />
        <span className={styles.texts}>
          <strong>{name}</strong>
          {details}
        </span>
      </button>
      {children}
    </div>
  );
}

interface UserRowProps {
  readonly user: UserProfile;
  readonly isFollower?: boolean;
  /** Highlighted in the name and the number. */
  readonly keyword?: string;
}

/** A `PersonRow` with a follow button. */
export function UserRow({ user, isFollower = false, keyword = '' }: UserRowProps) {
  const followerCount = useFollowerCount(user);
  const look = useNameAndAvatar(user.id, user);
  return (
    <PersonRow
      id={user.id}
      avatarUrl={look.avatar}
      name={<HighlightedKeywordText text={displayAuthorName(look)} keyword={keyword} maxLines={1} />}
      details={
        <>
          <span>粉丝：{formatCountWan(followerCount)}</span>
          <HighlightedKeywordText
            prefix="Zenvo号："
            text={user.zenvaId || String(user.id)}
            keyword={keyword}
            maxLines={2}
          />
        </>
      }
    >
      {!user.isSelf && (
        <UserFollowButton
          userId={user.id}
          name={displayAuthorName(look)}
          followState={user.followState}
          isFollower={isFollower}
          isOutlined
        />
      )}
    </PersonRow>
  );
}
