import type { ReactNode } from 'react';
import { MdCheck } from 'react-icons/md';
import styles from './ChoiceSheet.module.css';
import { showPopover, showSheet, type DialogProps } from './dialogs.tsx';
import { currentLayout } from './theme.ts';

export interface Choice<T> {
  readonly value: T;
  readonly label: string;
  readonly hint?: string;
  readonly icon?: ReactNode;
  readonly isSelected?: boolean;
  /** Adds a gap before it. */
  readonly startsGroup?: boolean;
}

/**
 * Shows a list of choices on a dark sheet above a drawing. Resolves to undefined if the user cancels. On a large screen,
 * the list opens beside the anchor.
 */
export async function showChoices<T>(
  title: string,
  choices: readonly Choice<T>[],
  anchor?: Element,
): Promise<T | undefined> {
  const isBeside = anchor !== undefined && currentLayout().isExpanded;
  const sheet = (dialog: DialogProps<Choice<T>>) => (
    <ChoiceSheet title={title} choices={choices} isBeside={isBeside} {...dialog} />
  );
  const choice = await (isBeside ? showPopover(sheet, anchor, { barrier: 'transparent' }) : showSheet(sheet));
  return choice?.value;
}

interface ChoiceSheetProps<T> extends DialogProps<Choice<T>> {
  readonly title: string;
  readonly choices: readonly Choice<T>[];
  readonly isBeside: boolean;
}

function ChoiceSheet<T>({ title, choices, isBeside, close }: ChoiceSheetProps<T>) {
  return (
    <div className={styles.sheet} data-beside={isBeside || undefined}>
      <h2>{title}</h2>
      <div className={styles.list}>
        {choices.map((choice) => (
          <button
            key={choice.label}
            aria-pressed={choice.isSelected}
            data-apart={choice.startsGroup || undefined}
            onClick={() => close(choice)}
          >
            {choice.icon}
            <span>
              {choice.label}
              {choice.hint !== undefined && <small>{choice.hint}</small>}
            </span>
            {choice.isSelected && <MdCheck />}
          </button>
        ))}
      </div>
    </div>
  );
}
