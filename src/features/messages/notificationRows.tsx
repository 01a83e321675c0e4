import type { ReactNode } from 'react';
import { openRoleDetail, openUserProfile, openWorkDetail } from '../../community/pageLinks.ts';
import { UserFollowButton } from '../../community/people/FollowButton.tsx';
import {
  notificationTargets,
  NotificationType,
  type NotificationItem,
} from '../../community/messages/notifications.ts';
import { formatRelativeTime } from '../../core/format.ts';
import { displayAuthorName } from '../../data/user.ts';
import { openImageViewer } from '../../media/imageViewer.ts';
import { AppCachedImage } from '../../ui/AppImage.tsx';
import { AvatarImage } from '../../ui/Avatar.tsx';
import { adaptiveValue, useLayout } from '../../ui/theme.ts';
import styles from './notifications.module.css';

interface ItemProps {
  readonly item: NotificationItem;
}

interface RowProps extends ItemProps {
  readonly action: string;
  /** If undefined, the row can't be tapped. */
  readonly onTap?: (() => unknown) | undefined;
  readonly children?: ReactNode;
  readonly trailing: ReactNode;
}

/** Who has done what, when, and to which work or role. */
function NotificationRow({ item, action, onTap, children, trailing }: RowProps) {
  const name = displayAuthorName(item.actor);
  return (
    <article className={styles.row} data-tappable={onTap !== undefined || undefined} onClick={onTap}>
      <div className={styles.actor} onClick={(event) => event.stopPropagation()}>
        <AvatarImage
          url={item.actor.avatar}
          size={adaptiveValue(useLayout(), 50, 60)}
          label={`${name}的主页`}
          onTap={() => void openUserProfile(item.actorId)}
        />
      </div>
      <div className={styles.texts}>
        {onTap ? (
          <button className={styles.name}>{name}</button>
        ) : (
          <strong className={styles.name}>{name}</strong>
        )}
        <p className={styles.action}>
          {action} <time dateTime={item.createdAt}>{formatRelativeTime(item.createdAt)}</time>
        </p>
        {children}
      </div>
      {trailing}
    </article>
  );
}

function Cover({ url }: { readonly url: string | undefined }) {
  return <span className={styles.cover}>{url ? <AppCachedImage url={url} placeholder={null} /> : null}</span>;
}

/** Returns a function that opens the work, scrolled to the comment. Returns `undefined` if there is no work. */
function workOpener({ relatedWorkId, relatedCommentId, comment }: NotificationItem, isAtComment = true) {
  if (relatedWorkId <= 0) return undefined;
  const highlightCommentId = isAtComment ? relatedCommentId || comment?.id || 0 : 0;
  const highlightParentId = comment?.parentId ?? 0;
  return () =>
    void openWorkDetail(relatedWorkId, {
      ...(highlightCommentId > 0 && { highlightCommentId }),
      ...(highlightCommentId > 0 && highlightParentId > 0 && { highlightParentId }),
    });
}

export function LikeRow({ item }: ItemProps) {
  const { target } = item;
  const isRole = item.type === NotificationType.like && item.targetType === notificationTargets.role;
  const roleId = target?.deleted ? '' : (target?.roleId?.trim() ?? '');
  const isHidden = isRole && roleId === '';
  const openRole = isHidden ? undefined : () => void openRoleDetail(roleId);
  return (
    <NotificationRow
      item={item}
      action={isRole ? '赞了你的角色卡' : (item.actionText ?? '给你点了个喜欢')}
      onTap={isRole ? openRole : workOpener(item)}
      trailing={<Cover url={target?.coverUrl} />}
    >
      {isHidden && <p className={styles.hint}>该角色卡已不可见</p>}
    </NotificationRow>
  );
}

export function FavoriteRow({ item }: ItemProps) {
  return (
    <NotificationRow
      item={item}
      action={item.actionText ?? '收藏了你的内容'}
      onTap={workOpener(item, false)}
      trailing={<Cover url={item.target?.coverUrl} />}
    />
  );
}

export function FollowNotificationRow({ item }: ItemProps) {
  return (
    <NotificationRow
      item={item}
      action={item.actionText ?? '关注了你'}
      onTap={() => void openUserProfile(item.actorId)}
      trailing={
        <div onClick={(event) => event.stopPropagation()}>
          <UserFollowButton
            userId={item.actorId}
            name={displayAuthorName(item.actor)}
            followState={item.followState ?? 'none'}
            isFollower={item.followState !== 'followed'}
            label="回关"
            isCompact
            width={80}
          />
        </div>
      }
    />
  );
}

export const stripLeadingMention = (text: string) => /^@\S+\s(.*)$/s.exec(text)?.[1] ?? text;

export function CommentNotificationRow({ item }: ItemProps) {
  const { comment, repliedComment, target } = item;
  const isReply = item.targetType === notificationTargets.comment;
  const coverUrl = target?.coverUrl ?? '';
  const text = stripLeadingMention(comment?.content ?? item.content);
  return (
    <NotificationRow
      item={item}
      action={item.actionText || (isReply ? '回复了你的评论' : '评论了你的内容')}
      onTap={workOpener(item)}
      trailing={coverUrl !== '' && <Cover url={coverUrl} />}
    >
      {text !== '' && <p className={styles.comment}>{text}</p>}
      <Pictures urls={comment?.imageUrls ?? []} />
      {repliedComment?.id ? (
        <blockquote className={styles.quote}>
          <p>
            {repliedComment.nickname}:{' '}
            {repliedComment.content || (repliedComment.imageUrls.length > 0 && '[图片]')}
          </p>
          <Pictures urls={repliedComment.imageUrls} isSmall />
        </blockquote>
      ) : (
        coverUrl === '' &&
        (target?.content || item.title) && (
          <blockquote className={styles.quote}>
            <p>{target?.content || item.title}</p>
          </blockquote>
        )
      )}
    </NotificationRow>
  );
}

const maxPictures = 3;

function Pictures({ urls, isSmall }: { readonly urls: readonly string[]; readonly isSmall?: boolean }) {
  const shown = urls.slice(0, maxPictures);
  if (shown.length === 0) return null;
  return (
    <div className={styles.pictures} data-small={isSmall || undefined}>
      {shown.map((url, index) => (
        <button
          key={index}
          aria-label={`查看图片${index + 1}`}
          onClick={(event) => {
            event.stopPropagation();
            openImageViewer(shown, index);
          }}
        >
          <AppCachedImage url={url} />
        </button>
      ))}
    </div>
  );
}
