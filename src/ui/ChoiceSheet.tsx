import type { ReactNode } from 'react';
import { MdCheck } from 'react-icons/md';
import styles from './ChoiceSheet.module.css';
import { showPopover, showSheet } from './dialogs.tsx';
import { usePage } from './PageStackView.tsx';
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
  const choice = await (anchor && currentLayout().isExpanded
    ? showPopover(<ChoiceSheet title={title} choices={choices} isBeside />, anchor, {
        barrier: 'transparent',
      })
    : showSheet(<ChoiceSheet title={title} choices={choices} />));
  return (choice as Choice<T> | undefined)?.value;
}

interface ChoiceSheetProps {
  readonly title: string;
  readonly choices: readonly Choice<unknown>[];
  readonly isBeside?: boolean;
}

function ChoiceSheet({ title, choices, isBeside }: ChoiceSheetProps) {
  const page = usePage();
  return (
    <div className={styles.sheet} data-beside={isBeside}>
      <h2>{title}</h2>
      <div className={styles.list}>
        {choices.map((choice) => (
          <button
            key={choice.label}
            aria-pressed={choice.isSelected}
            data-apart={choice.startsGroup || undefined}
            onClick={() => page.close(choice)}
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
