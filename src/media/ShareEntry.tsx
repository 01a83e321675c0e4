import type { ReactNode } from 'react';
import styles from './ShareSheet.module.css';

export interface ShareEntryProps {
  /** The URL of a picture, or an icon. */
  readonly icon: ReactNode;
  readonly label: string;
  readonly onTap: () => unknown;
}

export function ShareEntry({ icon, label, onTap }: ShareEntryProps) {
  return (
    <button className={styles.entry} onClick={onTap}>
      <span className={styles.icon}>{typeof icon === 'string' ? <img src={icon} alt="" /> : icon}</span>
      {label}
    </button>
  );
}
