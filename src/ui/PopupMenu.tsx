import type { ReactNode } from 'react';
import { showPopover, type DialogProps } from './dialogs.tsx';
import styles from './PopupMenu.module.css';

interface MenuChoice {
  readonly label: string;
  readonly icon?: ReactNode;
  /** For actions that can't be undone. */
  readonly isDanger?: boolean;
  readonly act: () => unknown;
}

/** Shows a context menu beside the anchor. Runs the choice after the menu has closed. */
export async function showPopupMenu(
  anchor: Element,
  title: string,
  choices: readonly MenuChoice[],
): Promise<void> {
  const menu = (dialog: DialogProps<MenuChoice>) => <PopupMenu title={title} choices={choices} {...dialog} />;
  const choice = await showPopover(menu, anchor, { barrier: '#00000014' });
  await choice?.act();
}

interface PopupMenuProps extends DialogProps<MenuChoice> {
  readonly title: string;
  readonly choices: readonly MenuChoice[];
}

function PopupMenu({ title, choices, close }: PopupMenuProps) {
  return (
    <div className={styles.menu}>
      <h3>{title}</h3>
      {choices.map((choice, index) => (
        <button key={index} data-danger={choice.isDanger || undefined} onClick={() => close(choice)}>
          <span>{choice.label}</span>
          {choice.icon}
        </button>
      ))}
    </div>
  );
}
