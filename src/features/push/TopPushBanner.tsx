import { useEffect, useEffectEvent, useRef, useState, type PointerEvent, type ReactNode } from 'react';
import {
  MdAccountCircle,
  MdCampaign,
  MdFavorite,
  MdKeyboardArrowUp,
  MdNotifications,
  MdPersonAdd,
  MdStar,
} from 'react-icons/md';
import { asJsonMap, textOrEmpty } from '../../core/json.ts';
import { formatRelativeTime, parseDateTime } from '../../core/format.ts';
import { AppLogger } from '../../core/log.ts';
import { isHttpUrl } from '../../core/links.ts';
import { container } from '../../core/state.ts';
import { AppCachedImage } from '../../ui/AppImage.tsx';
import { useValue } from '../../ui/hooks.ts';
import { pushQueueControllerProvider } from './bannerQueue.ts';
import type { PushEnvelope } from './envelope.ts';
import styles from './TopPushBanner.module.css';

interface TopPushBannerProps {
  /** Returns whether there was something to open. */
  readonly onOpen: (envelope: PushEnvelope) => boolean;
  readonly onClicked: (envelope: PushEnvelope) => unknown;
  readonly onDisplayed: (envelope: PushEnvelope) => unknown;
}

/** The durations in the style sheet, in milliseconds. */
const motion = { enter: 300, leave: 200 };

/** Shows the latest message briefly at the top of the screen. */
export function TopPushBanner(actions: TopPushBannerProps) {
  const current = useValue(pushQueueControllerProvider);
  const [shown, setShown] = useState(current);
  const [leaving, setLeaving] = useState<PushEnvelope>();
  if (shown !== current) {
    setShown(current);
    // A new banner covers the old one, which needn't animate.
    setLeaving(current ? undefined : shown);
  }
  useEffect(() => {
    if (!leaving) return undefined;
    const timer = setTimeout(() => setLeaving(undefined), motion.leave);
    return () => clearTimeout(timer);
  }, [leaving]);
  const card = current ?? leaving;
  return (
    <div className={styles.slot} role="status">
      {card && <Banner key={card.notificationId} envelope={card} isLeaving={card !== current} {...actions} />}
    </div>
  );
}

interface BannerProps extends TopPushBannerProps {
  readonly envelope: PushEnvelope;
  readonly isLeaving: boolean;
}

/** A swipe up dismisses the banner if it is this long (in pixels) or this fast (in pixels per millisecond). */
const dismissDistance = 48;
const dismissSpeed = 0.8;
/** Shorter movements are taps. */
const dragStart = 6;

function Banner({ envelope, isLeaving, onOpen, onClicked, onDisplayed }: BannerProps) {
  const queue = container.controller(pushQueueControllerProvider);
  const drag = useRef<{ readonly y: number; readonly time: number; isMoving: boolean }>(undefined);
  const displayed = useEffectEvent(() => {
    if (queue.markShown(envelope)) onDisplayed(envelope);
  });
  useEffect(() => {
    const timer = setTimeout(displayed, motion.enter);
    return () => clearTimeout(timer);
  }, []);

  const open = () => {
    if (drag.current?.isMoving) return;
    let isOpened = false;
    try {
      isOpened = onOpen(envelope);
    } catch (error) {
      AppLogger.error('[顶部Push][TopPushBanner] 打开通知目标失败', error);
    }
    if (isOpened) {
      queue.markClicked(envelope);
      onClicked(envelope);
    } else queue.resume(envelope);
  };
  const move = (event: PointerEvent<HTMLElement>) => {
    if (!drag.current || event.buttons === 0) return;
    const distance = Math.min(0, event.clientY - drag.current.y);
    if (!drag.current.isMoving && distance > -dragStart) return;
    if (!drag.current.isMoving) event.currentTarget.setPointerCapture(event.pointerId);
    drag.current.isMoving = true;
    event.currentTarget.style.translate = `0 ${distance}px`;
    event.currentTarget.style.opacity = String(Math.max(0.3, 1 + (distance / dismissDistance) * 0.7));
  };
  const release = (event: PointerEvent<HTMLElement>) => {
    if (!drag.current) return;
    const distance = event.clientY - drag.current.y;
    const speed = distance / (event.timeStamp - drag.current.time);
    const isSwiped = drag.current.isMoving && event.type === 'pointerup';
    // Near the top of the screen, there is less room to swipe.
    const enough = Math.min(dismissDistance, drag.current.y / 2);
    const isDismissed = isSwiped && (distance <= -enough || speed < -dismissSpeed);
    if (isDismissed && queue.dismiss(envelope, 'swipe')) return;
    event.currentTarget.style.translate = '';
    event.currentTarget.style.opacity = '';
    queue.resume(envelope);
  };

  const { title, body, type, iconUrl, imageUrl, createdAt } = envelope;
  const icon = iconOf(envelope);
  return (
    <button
      className={styles.banner}
      data-leaving={isLeaving || undefined}
      onClick={open}
      onPointerDown={({ clientY: y, timeStamp: time }) => {
        drag.current = { y, time, isMoving: false };
        queue.pause(envelope);
      }}
      onPointerMove={move}
      onPointerUp={release}
      onPointerCancel={release}
      onFocus={() => queue.pause(envelope)}
      onBlur={() => queue.resume(envelope)}
    >
      <span className={styles.card}>
        {icon ? (
          <span className={styles.icon} data-type={type}>
            {icon}
          </span>
        ) : (
          isHttpUrl(iconUrl) && (
            <span className={styles.icon}>
              <AppCachedImage url={iconUrl} />
            </span>
          )
        )}
        <span className={styles.texts}>
          <span className={styles.title}>
            <strong>{title.trim() || type}</strong>
            <time>{parseDateTime(createdAt) ? formatRelativeTime(createdAt) : '刚刚'}</time>
          </span>
          {body.trim() !== '' && <span className={styles.body}>{body.trim()}</span>}
        </span>
        {isHttpUrl(imageUrl) && (
          <span className={styles.picture} data-wide={type === 'activity' || undefined}>
            <AppCachedImage url={imageUrl} />
          </span>
        )}
      </span>
      <MdKeyboardArrowUp className={styles.handle} />
    </button>
  );
}

const icons: Readonly<Record<string, ReactNode>> = {
  like: <MdFavorite />,
  collect: <MdStar />,
  favorite: <MdStar />,
  follow: <MdPersonAdd />,
  role: <MdAccountCircle />,
  activity: <MdCampaign />,
  system: <MdNotifications />,
};

const milestones: Readonly<Record<string, string>> = {
  work_like: 'like',
  follower: 'follow',
  role_like: 'role',
};

/** Returns `undefined` for comments, which have their author's avatar. */
function iconOf({ type, payload }: PushEnvelope): ReactNode {
  if (type !== 'milestone') return icons[type];
  return icons[milestones[textOrEmpty(asJsonMap(payload)?.milestone).toLowerCase()] ?? 'system'];
}
