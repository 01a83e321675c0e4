import type { ReactNode } from 'react';
import styles from './PressScaleWrapper.module.css';

interface PressScaleProps {
  readonly children: ReactNode;
  readonly onTap: () => unknown;
  /** For screen readers. */
  readonly label: string;
}

/** A card that shrinks a little while it is pressed. Taps on buttons and links inside it don't count. */
export function PressScaleWrapper({ children, onTap, label }: PressScaleProps) {
  return (
    <div
      className={styles.press}
      onClick={({ target, currentTarget }) => {
        const control = (target as Element).closest('button, a, [role="link"]');
        if (!control || control === currentTarget.firstElementChild) onTap();
      }}
    >
      <button className={styles.cover} aria-label={label} />
      {children}
    </div>
  );
}
