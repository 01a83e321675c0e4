import type { ReactNode } from 'react';
import { MdClose } from 'react-icons/md';
import cacheCleared from '../assets/cache-cleared.svg';
import favoriteSuccess from '../assets/favorite-success.svg';
import toastSuccess from '../assets/toast-success.svg';
import { userMessage } from '../core/problem.ts';
import { AppLogger } from '../core/log.ts';
import { container, Controller, controllerProvider } from '../core/state.ts';
import { Clauses } from './Clauses.tsx';
import { useValue } from './hooks.ts';
import { hideLoading } from './loading.tsx';
import styles from './notices.module.css';

interface Notice {
  readonly look: 'plain' | 'picture' | 'icon' | 'big' | 'pill';
  readonly picture?: ReactNode;
  readonly message: string;
  /** In milliseconds, the entrance included. */
  readonly stay: number;
}

const exitTime = { plain: 200, picture: 320, icon: 320, big: 320, pill: 320 };

interface ShownNotice extends Notice {
  readonly number: number;
  readonly isLeaving: boolean;
}

/** The one place for notices: a new one takes the place of the one that shows. */
class NoticeController extends Controller<ShownNotice | undefined> {
  #timer: ReturnType<typeof setTimeout> | undefined;
  #count = 0;

  override build(): ShownNotice | undefined {
    return undefined;
  }

  show(notice: Notice): void {
    this.#count += 1;
    const shown = { ...notice, number: this.#count, isLeaving: false };
    this.state = shown;
    this.#after(notice.stay, () => {
      this.state = { ...shown, isLeaving: true };
      this.#after(exitTime[notice.look], () => (this.state = undefined));
    });
  }

  #after(delay: number, action: () => void): void {
    clearTimeout(this.#timer);
    this.#timer = setTimeout(action, delay);
  }
}

const noticeProvider = controllerProvider('noticeProvider', () => new NoticeController());

function show(notice: Notice): void {
  container.controller(noticeProvider).show(notice);
}

/** The app's main toast. */
export function showOverlayToast(message: string): void {
  show({ look: 'plain', message, stay: 2000 });
}

/** Tells that something has succeeded. */
export function showOverlayNotice(message: string): void {
  show({ look: 'picture', picture: <img src={toastSuccess} alt="" />, message, stay: 2500 });
}

/** It stays for a while, in milliseconds. */
export function showIconToast(message: string, icon?: ReactNode, stay = 2500): void {
  show({ look: 'icon', picture: icon, message, stay });
}

export function showCacheClearedToast(): void {
  show({ look: 'big', picture: <img src={cacheCleared} alt="" />, message: '清理完成', stay: 2500 });
}

export function showFavoriteSuccessNotice(): void {
  show({ look: 'pill', picture: <img src={favoriteSuccess} alt="" />, message: '收藏成功', stay: 2500 });
}

/** Ends what `showLoading` has begun, with a word on how it went. */
export function showToast(message: string): void {
  hideLoading();
  showOverlayToast(message);
}

/** The same for what has failed. */
export function showErrorToast(message: string): void {
  hideLoading();
  show({ look: 'picture', picture: <MdClose size={40} />, message, stay: 2000 });
}

/** Logs the error, and tells the user what has failed. */
export function showFailure(what: string, error: unknown): void {
  AppLogger.error(`[showFailure] ${what}`, error);
  showErrorToast(`${what}: ${userMessage(error) ?? '请稍后重试'}`);
}

/** Between a notice and a field, in pixels. */
const fieldGap = 12;

const fields = 'textarea, input:not([type="range"], [type="radio"], [type="checkbox"], [type="file"])';

/** A notice often asks for a correction: it makes way for the fields that it would lie on. */
function moveOffFields(notice: HTMLElement | null): void {
  if (!notice) return;
  const { offsetTop, offsetHeight } = notice;
  const boxes = [...document.querySelectorAll(fields)]
    // Covered or put away.
    .filter((field) => !field.closest('[inert]'))
    .map((field) => field.getBoundingClientRect());
  let top = offsetTop;
  for (const field of boxes.toSorted((one, other) => other.bottom - one.bottom)) {
    const isHit = field.top < top + offsetHeight + fieldGap && field.bottom + fieldGap > top;
    if (isHit) top = field.top - fieldGap - offsetHeight;
  }
  notice.style.translate = `0 ${Math.max(fieldGap, top) - offsetTop}px`;
}

/** Lies above everything and lets all touches through. */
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
