import { useEffect, useRef, useState, type MouseEvent, type ReactNode } from 'react';
import { pages } from '../core/navigation.ts';
import type { Motion } from '../core/pageStack.ts';
import { wait } from '../core/wait.ts';
import { AppButton, type AppButtonType } from './AppButton.tsx';
import { Clauses } from './Clauses.tsx';
import { DialogFrame, type DialogLook, type DialogPlace } from './DialogFrame.tsx';
import styles from './dialogs.module.css';
import { showOverlayToast } from './notices.tsx';
import { PageBoundary } from './PageBoundary.tsx';
import { adaptiveValue, useLayout } from './theme.ts';

interface DialogOptions extends DialogLook {
  readonly motion?: Motion;
}

const dialogMotion: Motion = { kind: 'pop', in: 200, out: 150 };
const sheetMotion: Motion = { kind: 'rise', in: 300, out: 200 };
const drawerMotion: Motion = { kind: 'drawer', in: 250, out: 200 };
const popoverMotion: Motion = { kind: 'pop', in: 160, out: 120 };

export interface DialogProps<Answer> {
  readonly close: (answer?: Answer) => void;
}

/** A dialog that answers something is a component, so that it gets `close`. */
type Content<Answer> = ReactNode | ((props: DialogProps<Answer>) => ReactNode);

/** Shows a dialog on top of all pages. Resolves to the answer, or to undefined if the user closes it without one. */
export function showDialog<Answer = undefined>(content: Content<Answer>, options: DialogOptions = {}) {
  return open('centre', content, { motion: dialogMotion, ...options });
}

/** Like `showDialog`, for a sheet at the bottom of the screen. */
export function showSheet<Answer = undefined>(content: Content<Answer>, options: DialogOptions = {}) {
  return open('bottom', content, { motion: sheetMotion, ...options });
}

/** Like `showDialog`, for a drawer on the right. */
export function showDrawer<Answer = undefined>(content: Content<Answer>) {
  return open('right', content, { motion: drawerMotion, barrier: '#00000066' });
}

/** Like `showDialog`, for a small popover below or above the anchor. */
export function showPopover<Answer = undefined>(
  content: Content<Answer>,
  anchor: Element,
  options: DialogOptions = {},
) {
  const anchorBox = anchor.getBoundingClientRect();
  return open('beside', content, { motion: popoverMotion, anchorBox, ...options });
}

interface FrameOptions extends DialogOptions {
  readonly motion: Motion;
  readonly anchorBox?: DOMRect;
}

function open<Answer>(place: DialogPlace, Content: Content<Answer>, { motion, ...look }: FrameOptions) {
  const frame = (
    <PageBoundary>
      <DialogFrame place={place} {...look}>
        {typeof Content === 'function' ? <Content close={(answer) => page.close(answer)} /> : Content}
      </DialogFrame>
    </PageBoundary>
  );
  const page = pages.push({ content: frame, isOpaque: false, motion });
  return page.result as Promise<Answer | undefined>;
}

export interface ConfirmOptions {
  readonly title?: string;
  /** Replaces the title. */
  readonly titleView?: ReactNode;
  readonly content?: string;
  /** Replaces the content. */
  readonly contentView?: ReactNode;
  readonly confirmText?: string;
  /** For actions that can't be undone. */
  readonly isDanger?: boolean;
  readonly cancelText?: string;
  /** Called once the dialog has closed with this answer. */
  readonly onConfirm?: () => unknown;
  readonly onCancel?: () => unknown;
  readonly showCancel?: boolean;
  readonly cancelButtonType?: AppButtonType;
  /** The text of a third button, which closes the dialog without an answer. */
  readonly closeText?: string;
  /** Called only by that button. The dialog can also close without an answer when its page closes. */
  readonly onClose?: () => unknown;
  /** The address of a picture above the text. */
  readonly picture?: string;
  readonly maxWidth?: number;
  readonly verticalButtons?: boolean;
  /** Whether a tap outside closes the dialog. */
  readonly barrierDismissible?: boolean;
  readonly backDismissible?: boolean;
  /** Opens while the user may be tapping something else. Ignores taps until there was time to read it. */
  readonly opensByItself?: boolean;
  /** Waits for the closing animation before anything else happens. */
  readonly waitForClose?: boolean;
}

/** Resolves to true if confirmed, false if cancelled, and undefined if the dialog closed in another way. */
export async function showConfirmDialog(options: ConfirmOptions): Promise<boolean | undefined> {
  const answer = await showDialog<boolean>((dialog) => <ConfirmDialogBody {...options} {...dialog} />, {
    isDismissible: options.barrierDismissible ?? true,
    isBackDismissible: options.backDismissible ?? true,
  });
  if (options.waitForClose) await wait(dialogMotion.out);
  if (answer === true) options.onConfirm?.();
  if (answer === false) options.onCancel?.();
  return answer;
}

/** Nobody reads a question faster. */
const readingMs = 800;

function ConfirmDialogBody({
  title,
  titleView = title,
  content = '',
  contentView = <Clauses text={content} />,
  confirmText = '确认',
  isDanger = false,
  cancelText = '取消',
  showCancel = true,
  cancelButtonType = 'outline',
  closeText,
  onClose,
  picture,
  maxWidth = 300,
  verticalButtons = false,
  opensByItself = false,
  close,
}: ConfirmOptions & DialogProps<boolean>) {
  const shownAt = useRef(Infinity);
  useEffect(() => {
    // On a busy device, the dialog appears long after it was opened.
    const frame = requestAnimationFrame(() => (shownAt.current = performance.now()));
    return () => cancelAnimationFrame(frame);
  }, []);
  const ignoreEarlyTap = (event: MouseEvent) => {
    if (opensByItself && event.timeStamp - shownAt.current < readingMs) event.stopPropagation();
  };
  const height = adaptiveValue(useLayout(), 44, 50);
  const closeUnanswered = () => {
    onClose?.();
    close();
  };
  const cancel = showCancel && (
    <AppButton type={cancelButtonType} height={height} onTap={() => close(false)}>
      {cancelText}
    </AppButton>
  );
  return (
    <div className={styles.confirm} style={{ width: maxWidth }} onClickCapture={ignoreEarlyTap}>
      {picture !== undefined && <img className={styles.picture} src={picture} alt="" />}
      <div className={styles.body}>
        {titleView !== undefined && <h2 className={styles.title}>{titleView}</h2>}
        <div className={styles.content}>{contentView}</div>
        <div className={styles.buttons} data-vertical={verticalButtons || undefined}>
          {!verticalButtons && cancel}
          <AppButton type={isDanger ? 'danger' : 'primary'} height={height} onTap={() => close(true)}>
            {confirmText}
          </AppButton>
          {verticalButtons && cancel}
        </div>
        {closeText !== undefined && (
          <AppButton type="text" height={36} fontSize={14} onTap={closeUnanswered}>
            {closeText}
          </AppButton>
        )}
      </div>
    </div>
  );
}

interface NameOptions {
  readonly title: string;
  /** The field's placeholder. */
  readonly hint: string;
  readonly name: string;
  /** Shown if the user confirms an empty name. */
  readonly emptyMessage: string;
}

const longestName = 50;

/** Asks for a new name. Resolves to undefined if the name hasn't changed. */
export async function showNameDialog(options: NameOptions): Promise<string | undefined> {
  const name = await showDialog<string>((dialog) => <NameDialogBody {...options} {...dialog} />);
  return name === options.name ? undefined : name;
}

function NameDialogBody({ title, hint, name, emptyMessage, close }: NameOptions & DialogProps<string>) {
  const height = adaptiveValue(useLayout(), 44, 50);
  const [text, setText] = useState(name);
  const confirm = () => {
    const given = text.trim();
    if (given) close(given);
    else showOverlayToast(emptyMessage);
  };
  return (
    <form className={styles.confirm} style={{ width: 320 }} onSubmit={(event) => event.preventDefault()}>
      <div className={styles.body}>
        <h2 className={styles.title}>{title}</h2>
        <input
          className={styles.name}
          autoFocus
          // Typing replaces the old name.
          onFocus={({ target }) => target.select()}
          aria-label={hint}
          placeholder={hint}
          value={text}
          maxLength={longestName}
          enterKeyHint="done"
          onChange={({ target }) => setText(target.value)}
        />
        <div className={styles.buttons}>
          <AppButton type="outline" height={height} onTap={() => close()}>
            取消
          </AppButton>
          <AppButton height={height} submits onTap={confirm}>
            确定
          </AppButton>
        </div>
      </div>
    </form>
  );
}

interface UploadSources {
  readonly onStudio: () => unknown;
  readonly onAlbum: () => unknown;
  /** If the AI can generate the picture. */
  readonly onGenerate?: () => unknown;
}

/** Asks where a picture should come from, closes, and calls that source. Resolves to whether one was chosen. */
export async function showUploadSourceSheet(sources: UploadSources): Promise<boolean> {
  const { onStudio, onAlbum, onGenerate } = sources;
  const choose = await showSheet<() => unknown>(({ close }) => (
    <div className={styles.sources}>
      <button onClick={() => close(onStudio)}>从工作室上传</button>
      <button onClick={() => close(onAlbum)}>从相册上传</button>
      {onGenerate && <button onClick={() => close(onGenerate)}>由AI生成</button>}
      <button onClick={() => close()}>取消</button>
    </div>
  ));
  choose?.();
  return choose !== undefined;
}
