import { useId, type ReactNode } from 'react';
import { requireLogin } from '../../account/guards.ts';
import { container, Controller, controllerProvider } from '../../core/state.ts';
import { useSelected } from '../../ui/hooks.ts';
import { useLongPress } from '../../ui/longPress.ts';
import styles from './WorkCardMenu.module.css';

export interface CardMenuItem {
  readonly label: string;
  readonly icon?: ReactNode;
  readonly isDanger?: boolean;
  readonly act: () => unknown;
}

/** The id of the card with an open menu; there is at most one. */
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

const workCardMenuControllerProvider = controllerProvider(
  'workCardMenuControllerProvider',
  () => new WorkCardMenuController(),
);

/** The menu is at the bottom of the card, which may be off screen. */
const bringIntoSight = (button: HTMLElement | null) =>
  button?.scrollIntoView({ block: 'nearest', behavior: 'smooth' });

interface WorkCardMenuHostProps {
  readonly children: ReactNode;
  /** An empty list disables the menu. */
  readonly items: readonly CardMenuItem[];
  /** Asks guests to sign in first. */
  readonly isForMembers?: boolean;
  readonly onMenuOpened?: (() => unknown) | undefined;
}

/** Adds a long-press menu to a card. A tap on any card closes it. */
export function WorkCardMenuHost({
  children,
  items,
  isForMembers = false,
  onMenuOpened,
}: WorkCardMenuHostProps) {
  const card = useId();
  const isOpen = useSelected(workCardMenuControllerProvider, (opened) => opened === card);
  const menus = container.controller(workCardMenuControllerProvider);
  const open = async () => {
    if (isForMembers && !(await requireLogin())) return;
    onMenuOpened?.();
    menus.open(card);
  };
  const press = useLongPress(items.length > 0 && !isOpen ? () => void open() : undefined);
  return (
    <div
      className={styles.host}
      {...press}
      onClickCapture={() => {
        // The tap may be on this card's own menu, which must stay until the click arrives.
        if (!isOpen) menus.close();
      }}
    >
      {children}
      {isOpen && (
        <div className={styles.menu} role="menu" onClick={() => menus.close()}>
          {items.map(({ label, icon, isDanger, act }, index) => (
            <button
              key={label}
              ref={index === items.length - 1 ? bringIntoSight : null}
              role="menuitem"
              data-danger={isDanger || undefined}
              onClick={() => void act()}
            >
              {icon}
              <span>{label}</span>
            </button>
          ))}
        </div>
      )}
    </div>
  );
}
