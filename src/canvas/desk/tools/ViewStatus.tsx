import { useEffect, useState } from 'react';
import { MdFitScreen } from 'react-icons/md';
import type { Viewport } from '../viewport.ts';
import styles from './ViewStatus.module.css';

/** How long the numbers stay after the last move, in milliseconds. */
const stay = 1600;

interface ViewStatusProps {
  readonly shown: Viewport | undefined;
  /** The whole document lies upright in its place. */
  readonly isFitted: boolean;
  /** Has it lie there again. */
  readonly onFit: () => void;
}

/** Takes the person back to the whole document, and says how large and how far turned it is while they move it. */
export function ViewStatus({ shown, isFitted, onFit }: ViewStatusProps) {
  const text = shown && `${Math.round(shown.zoom * 100)}%${angleText(shown.angle)}`;
  const [still, setStill] = useState(text);
  useEffect(() => {
    const timer = setTimeout(() => setStill(text), stay);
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
