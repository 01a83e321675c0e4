import styles from './ProgressBar.module.css';

interface ProgressBarProps {
  /** From 0 to 1. Without a value, the progress is indeterminate. */
  readonly value?: number | undefined;
  readonly label: string;
  /** The value for screen readers, instead of a percentage. */
  readonly text?: string;
}

/** Fills the width of its parent. On a dark background, set `--track`. */
export function ProgressBar({ value, label, text }: ProgressBarProps) {
  return <progress className={styles.bar} value={value} aria-label={label} aria-valuetext={text} />;
}
