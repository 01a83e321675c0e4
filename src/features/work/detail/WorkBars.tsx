import { MdBrush, MdChatBubbleOutline, MdStar, MdStarBorder } from 'react-icons/md';
import { requireLogin } from '../../../account/guards.ts';
import { LoginPromptCard } from '../../../account/LoginPromptCard.tsx';
import {
  authControllerProvider,
  currentUserIdProvider,
  isLoggedIn,
} from '../../../account/session/authController.ts';
import { openUserProfile } from '../../../community/pageLinks.ts';
import { UserFollowButton } from '../../../community/people/FollowButton.tsx';
import { useNameAndAvatar } from '../../../community/people/nameAndAvatar.ts';
import { collectionControllerProvider, guardedToggleCollect } from '../../../community/works/collections.ts';
import { guardedToggleLike, interactionControllerProvider } from '../../../community/works/interactions.ts';
import { LikeButton } from '../../../community/works/LikeButton.tsx';
import { formatCompactCount } from '../../../core/format.ts';
import { displayAuthorName } from '../../../data/user.ts';
import { AvatarImage } from '../../../ui/Avatar.tsx';
import { useSelected, useValue } from '../../../ui/hooks.ts';
import { BackButton } from '../../../ui/PageFrame.tsx';
import { openCommentInput } from '../comments/CommentInput.tsx';
import { ShareButton } from './workActions.tsx';
import styles from './WorkBars.module.css';
import type { WorkView } from './workDetail.ts';

/* The bars above and below a work, which stay while it scrolls. */

interface AuthorBarProps {
  readonly view: WorkView;
  /** Adds a back button. */
  readonly hasBack?: boolean;
}

export function AuthorBar({ view, hasBack = false }: AuthorBarProps) {
  const { authorId, authorName, authorAvatar, work } = view;
  const author = useNameAndAvatar(authorId, { nickname: authorName, avatar: authorAvatar });
  const me = useValue(currentUserIdProvider);
  return (
    <header className={styles.author} data-back={hasBack || undefined}>
      {hasBack && <BackButton />}
      <button className={styles.person} onClick={() => authorId > 0 && void openUserProfile(authorId)}>
        <AvatarImage url={author.avatar ?? ''} size={36} />
        <span>{displayAuthorName(author)}</span>
      </button>
      {authorId > 0 && authorId !== me && (
        <UserFollowButton
          userId={authorId}
          name={displayAuthorName(author)}
          followState={work?.author?.followState ?? 'none'}
          isCompact
          isOutlined
          width={72}
        />
      )}
      <ShareButton view={view} />
    </header>
  );
}

export function GuestPrompt({ view }: { readonly view: WorkView }) {
  const isGuest = useSelected(authControllerProvider, (auth) => !isLoggedIn(auth));
  if (!isGuest || !view.work) return null;
  return (
    <div className={styles.prompt}>
      <LoginPromptCard onTap={requireLogin} />
    </div>
  );
}

interface ActionBarProps {
  readonly view: WorkView;
  /** Leads to the comments. Not needed where they are on the screen: then the button leads to writing one. */
  readonly onComments?: () => unknown;
}

const noLikes = { liked: false, likeCount: 0, commentCount: 0 };
const notCollected = { collected: false, collectCount: 0 };

/** Buttons to comment, like and collect, with their counts. */
export function ActionBar({ view, onComments }: ActionBarProps) {
  const id = Number(view.id);
  const { liked, likeCount, commentCount } =
    useSelected(interactionControllerProvider, (all) => all.get(id)) ?? noLikes;
  const collection = useSelected(collectionControllerProvider, (all) => all.get(id)?.value) ?? notCollected;
  return (
    <div className={styles.actions}>
      <button className={styles.say} onClick={() => void openCommentInput(id)}>
        <MdBrush />
        <span>快来聊聊吧...</span>
      </button>
      <LikeButton
        isActive={liked}
        count={likeCount}
        iconSize={24}
        countFontSize={14}
        countColor="var(--text-70)"
        onTap={() => guardedToggleLike(id, { liked, likeCount })}
      />
      <button
        className={styles.count}
        aria-label={`评论，${commentCount}条`}
        // Without comments, there is nothing to show.
        onClick={() => (onComments && commentCount > 0 ? onComments() : openCommentInput(id))}
      >
        <MdChatBubbleOutline />
        {commentCount > 0 && formatCompactCount(commentCount).replace('万', 'w')}
      </button>
      <LikeButton
        isActive={collection.collected}
        count={collection.collectCount}
        iconSize={24}
        countFontSize={14}
        countColor="var(--text-70)"
        activeIcon={<MdStar />}
        inactiveIcon={<MdStarBorder />}
        activeColor="#ffb800"
        name="收藏"
        onTap={() => guardedToggleCollect(id, collection)}
      />
    </div>
  );
}
