import { useEffect, useEffectEvent, type ReactNode } from 'react';
import collectedPicture from '../../assets/empty-collected.svg';
import likedPicture from '../../assets/empty-liked.svg';
import messagesPicture from '../../assets/empty-messages.svg';
import peoplePicture from '../../assets/empty-people.svg';
import {
  NotificationType,
  unreadCounters,
  type UnreadCount,
  type NotificationItem,
} from '../../community/messages/notifications.ts';
import { notificationUnreadCountProvider } from '../../community/messages/unreadCounts.ts';
import { container } from '../../core/state.ts';
import { useSelected } from '../../ui/hooks.ts';
import { AppPageFrame } from '../../ui/PageFrame.tsx';
import { EmptyView, PagedList, usePagedList } from '../../ui/PagedList.tsx';
import { useIsCovered } from '../../ui/PageStackView.tsx';
import { ScrollArea } from '../../ui/ScrollArea.tsx';
import { notificationListControllerProvider } from './notificationList.ts';
import { CommentNotificationRow, FavoriteRow, FollowNotificationRow, LikeRow } from './notificationRows.tsx';

interface Kind {
  readonly title: string;
  readonly counter: keyof UnreadCount;
  readonly emptyText: string;
  readonly emptyPicture: string;
  readonly row: (item: NotificationItem) => ReactNode;
}

const kinds = {
  like: {
    title: '获赞',
    counter: 'likeUnreadCount',
    emptyText: '还没有人给你点赞哦',
    emptyPicture: likedPicture,
    row: (item) => <LikeRow item={item} />,
  },
  favorite: {
    title: '收藏',
    counter: 'collectUnreadCount',
    emptyText: '还没有得到收藏捏~(￣▽￣)~*',
    emptyPicture: collectedPicture,
    row: (item) => <FavoriteRow item={item} />,
  },
  comment: {
    title: '评论',
    counter: 'commentUnreadCount',
    emptyText: '还没有评论通知哦',
    emptyPicture: messagesPicture,
    row: (item) => <CommentNotificationRow item={item} />,
  },
  follow: {
    title: '关注',
    counter: 'followUnreadCount',
    emptyText: '还没有人关注你哦',
    emptyPicture: peoplePicture,
    row: (item) => <FollowNotificationRow item={item} />,
  },
} satisfies Readonly<Record<string, Kind>>;

const rowHeight = () => 86;
const keyOf = ({ id }: NotificationItem) => id;

/** Notifications of one kind. Opening the page marks all of them as read. */
export function NotificationListPage({ kind }: { readonly kind: keyof typeof kinds }) {
  const { title, counter, emptyText, emptyPicture, row }: Kind = kinds[kind];
  const types = Object.values(NotificationType).filter((type) => unreadCounters[type] === counter);
  const provider = notificationListControllerProvider(...types);
  const list = usePagedList(provider);
  const notifications = container.controller(provider);
  const isCovered = useIsCovered();
  const unread = useSelected(notificationUnreadCountProvider, (counts) => counts[counter]);

  const read = useEffectEvent(() => void notifications.markRead());
  useEffect(() => read(), []);
  const readNews = useEffectEvent(async () => {
    if ((await notifications.renew()) === 'success') await notifications.markRead();
  });
  useEffect(() => {
    if (unread > 0 && !isCovered) void readNews();
  }, [unread, isCovered]);

  return (
    <AppPageFrame title={title}>
      <ScrollArea onRefresh={list.onRefresh}>
        <PagedList
          {...list}
          isRows
          keyOf={keyOf}
          heightOf={rowHeight}
          empty={<EmptyView message={emptyText} picture={emptyPicture} top="20vh" />}
        >
          {row}
        </PagedList>
      </ScrollArea>
    </AppPageFrame>
  );
}
