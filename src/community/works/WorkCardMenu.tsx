import { useEffect, useId, useRef, type PointerEvent, type ReactNode } from 'react';
import { requireLogin } from '../../account/guards.ts';
import { container, Controller, controllerProvider } from '../../core/state.ts';
import { useSelected } from '../../ui/hooks.ts';
import styles from './WorkCardMenu.module.css';

export interface CardMenuItem {
  readonly label: string;
  readonly icon?: ReactNode;
  readonly act: () => unknown;
}

/** The card whose menu is open: there is never more than one. */
class WorkCardMenuController extends Controller<string | undefined> {
  override build(): string | undefined {
    return undefined;
  }

  open(card: string): void {
    this.state = card;
  }

  close(): void {
    this.state = undefined;
  }
}

export const workCardMenuControllerProvider = controllerProvider(
  'workCardMenuControllerProvider',
  () => new WorkCardMenuController(),
);

/** How long a finger rests on a card until the menu opens, in milliseconds, and how far it may move. */
const holdTime = 500;
const slop = 8;

interface WorkCardMenuHostProps {
  readonly children: ReactNode;
  /** Without items, the card has no menu. */
  readonly items: readonly CardMenuItem[];
  /** Whether guests have to sign in before it opens. */
  readonly isForMembers?: boolean;
  readonly onMenuOpened?: (() => unknown) | undefined;
}

/** Gives a card a menu, which opens over it when it is held. A tap on any card closes it. */
export function WorkCardMenuHost({
  children,
  items,
  isForMembers = false,
  onMenuOpened,
}: WorkCardMenuHostProps) {
  const card = useId();
  const isOpen = useSelected(workCardMenuControllerProvider, (opened) => opened === card);
  const menus = container.controller(workCardMenuControllerProvider);
  const press = useRef<{ x: number; y: number; timer: ReturnType<typeof setTimeout> }>(undefined);
  /** The click that follows a long press opens nothing. */
  const hasHeld = useRef(false);
  const release = () => clearTimeout(press.current?.timer);
  useEffect(() => release, []);

  const open = async () => {
    release();
    if (items.length === 0 || (isForMembers && !(await requireLogin()))) return;
    onMenuOpened?.();
    menus.open(card);
  };
  const hold = ({ clientX: x, clientY: y, isPrimary, button }: PointerEvent) => {
    release();
    hasHeld.current = false;
    if (!isPrimary || button !== 0 || items.length === 0 || isOpen) return;
    const timer = setTimeout(() => {
      hasHeld.current = true;
      void open();
    }, holdTime);
    press.current = { x, y, timer };
  };
  return (
    <div
      className={styles.host}
      onPointerDown={hold}
      onPointerMove={({ clientX, clientY }) => {
        const { x = clientX, y = clientY } = press.current ?? {};
        if (Math.hypot(clientX - x, clientY - y) > slop) release();
      }}
      onPointerUp={release}
      onPointerCancel={release}
      onContextMenu={(event) => {
        if (items.length === 0) return;
        event.preventDefault();
        // A finger that rests brings both.
        if (!hasHeld.current) void open();
        hasHeld.current = true;
      }}
      onClickCapture={(event) => {
        if (hasHeld.current) event.stopPropagation();
        else menus.close();
        hasHeld.current = false;
      }}
    >
      {children}
      {isOpen && (
        <div className={styles.menu} role="menu">
          {items.map(({ label, icon, act }) => (
            <button key={label} role="menuitem" onClick={() => void act()}>
              {icon}
              <span>{label}</span>
            </button>
          ))}
        </div>
      )}
    </div>
  );
}
