/*
 * Shows a login prompt as one button, so a tap on the text or arrow also calls `onTap`, whose
 * result is ignored.
 */
import { MdChevronRight } from 'react-icons/md';
import styles from './LoginPromptCard.module.css';

export function LoginPromptCard({ onTap }: { readonly onTap: () => unknown }) {
  return (
    <button className={styles.card} aria-label="登录发现更多惊喜创作，去登录" onClick={onTap}>
      <span className={styles.text}>登录发现更多惊喜创作</span>
      <span className={styles.link}>去登录</span>
      <MdChevronRight className={styles.arrow} />
    </button>
  );
}
