import { useEffect, useEffectEvent, type ReactNode } from 'react';
import { MdFavorite, MdPersonAdd, MdSms, MdStar } from 'react-icons/md';
import emptyPicture from '../../assets/empty-messages.svg';
import flame from '../../assets/flame.svg';
import {
  NotificationType,
  type NotificationItem,
  type UnreadCount,
} from '../../community/messages/notifications.ts';
import {
  notificationUnreadCountProvider,
  refreshUnreadCount,
} from '../../community/messages/unreadCounts.ts';
import { isForegroundProvider } from '../../core/foreground.ts';
import { openLocation } from '../../core/navigation.ts';
import { container } from '../../core/state.ts';
import { useValue } from '../../ui/hooks.ts';
import { EmptyView, PagedList } from '../../ui/PagedList.tsx';
import { useIsCovered, usePageLocation } from '../../ui/PageStackView.tsx';
import { ScrollArea } from '../../ui/ScrollArea.tsx';
import styles from './MessagesPage.module.css';
import { notificationListControllerProvider } from './notificationList.ts';
import { OfficialMessageCard } from './OfficialMessage.tsx';

interface Entry {
  readonly label: string;
  readonly icon: ReactNode;
  readonly color: string;
  readonly counter: keyof UnreadCount;
  readonly path: string;
}

const entries: readonly Entry[] = [
  {
    label: '获赞',
    icon: <MdFavorite />,
    color: 'pink',
    counter: 'likeUnreadCount',
    path: '/message/like',
  },
  {
    label: '收藏',
    icon: <MdStar />,
    color: 'amber',
    counter: 'collectUnreadCount',
    path: '/message/favorite',
  },
  {
    label: '评论',
    icon: <MdSms />,
    color: 'blue',
    counter: 'commentUnreadCount',
    path: '/message/comment',
  },
  {
    label: '关注',
    icon: <MdPersonAdd />,
    color: 'green',
    counter: 'followUnreadCount',
    path: '/message/follow',
  },
];

const official = notificationListControllerProvider(NotificationType.official);
const cardHeight = () => 140;
const keyOf = ({ id }: NotificationItem) => id;

/** Links to the notifications about likes, comments and so on, and the official messages below. */
export function MessagesPage() {
  const counts = useValue(notificationUnreadCountProvider);
  const list = useValue(official);
  const messages = container.controller(official);
  const isForeground = useValue(isForegroundProvider);
  const isCovered = useIsCovered();
  const isShown = usePageLocation() === '/message' && !isCovered && isForeground;
  const refresh = () => {
    void refreshUnreadCount();
    return messages.refresh();
  };

  useEffect(() => {
    if (!isShown) return;
    void refreshUnreadCount();
    void messages.renew();
  }, [isShown, messages]);
  const unread = counts.officialUnreadCount;
  const hasNews = unread > list.items.filter(({ isRead }) => !isRead).length;
  const showNews = useEffectEvent(() => hasNews && void messages.renew());
  useEffect(() => void showNews(), [unread, hasNews]);

  return (
    <div className={styles.page}>
      <header className={styles.header}>
        <h1>
          消息
          <img src={flame} alt="" />
        </h1>
        <nav aria-label="互动消息">
          {entries.map(({ label, icon, color, counter, path }) => (
            <button key={label} onClick={() => void openLocation(path)}>
              <span className={styles.icon} data-color={color}>
                {icon}
                <UnreadBadge count={counts[counter]} />
              </span>
              {label}
            </button>
          ))}
        </nav>
      </header>
      <div className={styles.messages}>
        <ScrollArea onRefresh={refresh}>
          <div className={styles.list}>
            <PagedList
              list={list}
              onRefresh={refresh}
              onLoadMore={() => messages.loadMore()}
              columns={1}
              gap={20}
              keyOf={keyOf}
              heightOf={cardHeight}
              empty={<EmptyView message="暂无系统消息" picture={emptyPicture} top="12vh" />}
            >
              {renderMessage}
            </PagedList>
          </div>
        </ScrollArea>
      </div>
    </div>
  );
}

const renderMessage = (message: NotificationItem) => <OfficialMessageCard message={message} />;

function UnreadBadge({ count }: { readonly count: number }) {
  if (count < 1) return null;
  return (
    <span className={styles.badge} role="img" aria-label={`${count}条未读消息`}>
      {count > 99 ? '99+' : count}
    </span>
  );
}
