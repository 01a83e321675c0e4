import { useEffect, useState } from 'react';
import type { Viewport } from '../viewport.ts';
import styles from './ViewStatus.module.css';

/** How long it stays after the last move, in milliseconds. */
const stay = 1600;

interface ViewStatusProps {
  readonly shown: Viewport | undefined;
  /** Has the whole document shown again. */
  readonly onFit: () => void;
}

/** Says how large and how far turned the document is while the person moves it, and takes it back. */
export function ViewStatus({ shown, onFit }: ViewStatusProps) {
  const text = shown && `${Math.round(shown.zoom * 100)}%${angleText(shown.angle)}`;
  /** What it says without anybody having moved the document. */
  const [still, setStill] = useState<string>();
  useEffect(() => {
    const timer = setTimeout(() => setStill(text), still === undefined ? 300 : stay);
    return () => clearTimeout(timer);
  }, [text, still]);
  const isShown = text !== undefined && still !== undefined && text !== still;
  return (
    <button className={styles.status} data-shown={isShown || undefined} inert={!isShown} onClick={onFit}>
      {text}
      <span>适应屏幕</span>
    </button>
  );
}

function angleText(angle: number): string {
  const degrees = Math.round(angle);
  return degrees === 0 ? '' : ` · ${degrees}°`;
}
