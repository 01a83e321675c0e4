import type { ReactNode } from 'react';
import { MdChevronRight } from 'react-icons/md';
import styles from './MenuList.module.css';

export function MenuList({ children }: { readonly children: ReactNode }) {
  return <div className={styles.list}>{children}</div>;
}

export function MenuCard({ children }: { readonly children: ReactNode }) {
  return <div className={styles.card}>{children}</div>;
}

interface MenuRowProps {
  readonly title: string;
  /** The current value, at the end of the row. */
  readonly value?: ReactNode;
  /** Without it, the row is only informative. */
  readonly onTap?: (() => unknown) | undefined;
  readonly hasArrow?: boolean;
}

export function MenuRow({ title, value, onTap, hasArrow = onTap !== undefined }: MenuRowProps) {
  const content = (
    <>
      <span className={styles.texts}>
        {title}
        <span className={styles.value}>{value}</span>
      </span>
      {hasArrow && <MdChevronRight className={styles.arrow} />}
    </>
  );
  return onTap ? (
    <button type="button" className={styles.row} onClick={() => void onTap()}>
      {content}
    </button>
  ) : (
    <div className={styles.row}>{content}</div>
  );
}
