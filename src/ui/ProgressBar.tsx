import styles from './ProgressBar.module.css';

interface ProgressBarProps {
  /** From 0 to 1; without one, it only says that something is under way. */
  readonly value?: number | undefined;
  readonly label: string;
}

/** How far something is. It takes the width that is there. */
export function ProgressBar({ value, label }: ProgressBarProps) {
  return <progress className={styles.bar} value={value} aria-label={label} />;
}
