import styles from './ProgressBar.module.css';

interface ProgressBarProps {
  /** From 0 to 1; without one, it only says that something is under way. */
  readonly value?: number | undefined;
  readonly label: string;
  /** What a screen reader says of the value, in the place of a percentage. */
  readonly text?: string;
}

/** How far something is. It takes the width that is there; on a dark ground, that sets `--track`. */
export function ProgressBar({ value, label, text }: ProgressBarProps) {
  return <progress className={styles.bar} value={value} aria-label={label} aria-valuetext={text} />;
}
