import type { ReactNode } from 'react';
import { MdChevronRight } from 'react-icons/md';
import styles from './MenuList.module.css';

/** The cards of a page, or of a drawer. */
export function MenuList({ children }: { readonly children: ReactNode }) {
  return <div className={styles.list}>{children}</div>;
}

/** Rows that belong together. */
export function MenuCard({ children }: { readonly children: ReactNode }) {
  return <div className={styles.card}>{children}</div>;
}

interface MenuRowProps {
  readonly title: string;
  /** How it stands, at the end of the row. */
  readonly value?: ReactNode;
  /** Without it the row only tells something. */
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
