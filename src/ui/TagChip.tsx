import styles from './TagChip.module.css';

interface TagChipProps {
  /** Without the "#". */
  readonly name: string;
  readonly isTrending?: boolean;
  readonly onTap?: () => unknown;
}

export function TagChip({ name, isTrending = false, onTap }: TagChipProps) {
  const Chip = onTap ? 'button' : 'span';
  return (
    <Chip
      className={styles.chip}
      data-trending={isTrending || undefined}
      aria-label={`标签 ${name}`}
      onClick={onTap && (() => void onTap())}
    >
      <span>#{name}</span>
    </Chip>
  );
}
