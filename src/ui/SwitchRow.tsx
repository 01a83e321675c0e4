import styles from './SwitchRow.module.css';

interface SwitchRowProps {
  readonly label: string;
  readonly hint?: string;
  readonly isOn: boolean;
  readonly onChange: (isOn: boolean) => unknown;
}

export function SwitchRow({ label, hint, isOn, onChange }: SwitchRowProps) {
  return (
    <button
      className={styles.row}
      role="switch"
      aria-checked={isOn}
      aria-label={label}
      onClick={() => void onChange(!isOn)}
    >
      <span>
        {label}
        {hint !== undefined && <small>{hint}</small>}
      </span>
    </button>
  );
}
