import { useEffect, useState } from 'react';
import { MdFitScreen } from 'react-icons/md';
import type { Viewport } from '../viewport.ts';
import styles from './ViewStatus.module.css';

/** How long the numbers stay after the last move. */
const stayMs = 1600;

interface ViewStatusProps {
  readonly shown: Viewport | undefined;
  /** The whole document is upright and in its place. */
  readonly isFitted: boolean;
  readonly onFit: () => void;
}

/** A button that fits the document to the screen. While the document moves, it also shows scale and angle. */
export function ViewStatus({ shown, isFitted, onFit }: ViewStatusProps) {
  const text = shown && `${Math.round(shown.zoom * 100)}%${angleText(shown.angle)}`;
  const [still, setStill] = useState(text);
  useEffect(() => {
    const timer = setTimeout(() => setStill(text), stayMs);
    return () => clearTimeout(timer);
  }, [text]);
  return (
    <button className={styles.status} data-shown={!isFitted || undefined} inert={isFitted} onClick={onFit}>
      <MdFitScreen />
      适应屏幕
      {text !== still && <span>{text}</span>}
    </button>
  );
}

function angleText(angle: number): string {
  const degrees = Math.round(angle);
  return degrees === 0 ? '' : ` · ${degrees}°`;
}
