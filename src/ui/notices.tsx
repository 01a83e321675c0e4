import type { ReactNode } from 'react';
import { MdClose } from 'react-icons/md';
import cacheCleared from '../assets/cache-cleared.svg';
import favoriteSuccess from '../assets/favorite-success.svg';
import toastSuccess from '../assets/toast-success.svg';
import { AppLogger } from '../core/log.ts';
import { pages } from '../core/navigation.ts';
import { userMessage } from '../core/problem.ts';
import { container, Controller, controllerProvider } from '../core/state.ts';
import { Clauses } from './Clauses.tsx';
import { useValue } from './hooks.ts';
import { hideLoading } from './loading.tsx';
import styles from './notices.module.css';

interface Notice {
  readonly look: 'plain' | 'picture' | 'icon' | 'big' | 'pill';
  readonly picture?: ReactNode;
  readonly message: string;
  /** Includes the entrance animation. */
  readonly durationMs: number;
}

const exitMs = { plain: 200, picture: 320, icon: 320, big: 320, pill: 320 };

interface ShownNotice extends Notice {
  readonly number: number;
  readonly isLeaving: boolean;
}

/** Shows one notice at a time. A new one replaces the current one. */
class NoticeController extends Controller<ShownNotice | undefined> {
  #timer: ReturnType<typeof setTimeout> | undefined;
  #count = 0;

  override build(): ShownNotice | undefined {
    return undefined;
  }

  /** Returns a function that ends the notice early. */
  show(notice: Notice): () => void {
    this.#count += 1;
    const shown = { ...notice, number: this.#count, isLeaving: false };
    this.state = shown;
    const leave = () => {
      if (this.state !== shown) return;
      this.state = { ...shown, isLeaving: true };
      this.#after(exitMs[notice.look], () => (this.state = undefined));
    };
    this.#after(notice.durationMs, leave);
    return leave;
  }

  #after(delay: number, action: () => void): void {
    clearTimeout(this.#timer);
    this.#timer = setTimeout(action, delay);
  }
}

const noticeProvider = controllerProvider('noticeProvider', () => new NoticeController());

function show(notice: Notice): () => void {
  return container.controller(noticeProvider).show(notice);
}

/** The app's main toast. */
export function showOverlayToast(message: string): void {
  show({ look: 'plain', message, durationMs: 2000 });
}

/** For successes. */
export function showOverlayNotice(message: string): void {
  show({ look: 'picture', picture: <img src={toastSuccess} alt="" />, message, durationMs: 2500 });
}

export function showIconToast(message: string, icon?: ReactNode, durationMs = 2500): void {
  show({ look: 'icon', picture: icon, message, durationMs });
}

export function showCacheClearedToast(): void {
  show({ look: 'big', picture: <img src={cacheCleared} alt="" />, message: '清理完成', durationMs: 2500 });
}

export function showFavoriteSuccessNotice(): void {
  const picture = <img src={favoriteSuccess} alt="" />;
  const leave = show({ look: 'pill', picture, message: '收藏成功', durationMs: 2500 });
  const newest = pages.top?.id ?? 0;
  // It would cover a sheet that opens now. A login that closes doesn't count.
  const stop = pages.subscribe(() => {
    if ((pages.top?.id ?? 0) <= newest) return;
    stop();
    leave();
  });
}

/** Hides the loading indicator and shows a toast. */
export function showToast(message: string): void {
  hideLoading();
  showOverlayToast(message);
}

/** The same for failures. */
export function showErrorToast(message: string): void {
  hideLoading();
  show({ look: 'picture', picture: <MdClose size={40} />, message, durationMs: 2000 });
}

/** Logs the error, and tells the user what has failed. */
export function showFailure(what: string, error: unknown): void {
  AppLogger.error(`[showFailure] ${what}`, error);
  showErrorToast(`${what}: ${userMessage(error) ?? '请稍后重试'}`);
}

const fieldGap = 12;

const fields = 'textarea, input:not([type="range"], [type="radio"], [type="checkbox"], [type="file"])';

/** Notices often ask for a correction, so they must not cover the form's fields. */
function moveOffFields(notice: HTMLElement | null): void {
  if (!notice) return;
  const { offsetTop, offsetHeight } = notice;
  const boxes = [...document.querySelectorAll(fields)]
    // Skip hidden and covered fields.
    .filter((field) => !field.closest('[inert]'))
    .map((field) => field.getBoundingClientRect());
  let top = offsetTop;
  for (const field of boxes.toSorted((one, other) => other.bottom - one.bottom)) {
    const isHit = field.top < top + offsetHeight + fieldGap && field.bottom + fieldGap > top;
    if (isHit) top = field.top - fieldGap - offsetHeight;
  }
  notice.style.translate = `0 ${Math.max(fieldGap, top) - offsetTop}px`;
}

/** Shows notices above everything else. Touches pass through it. */
export function NoticeSlot() {
  const notice = useValue(noticeProvider);
  return (
    <div className={styles.slot} role="status">
      {notice && (
        <div
          key={notice.number}
          ref={moveOffFields}
          className={styles.notice}
          data-look={notice.look}
          data-leaving={notice.isLeaving || undefined}
        >
          {notice.picture}
          <p>
            <Clauses text={notice.message} />
          </p>
        </div>
      )}
    </div>
  );
}
