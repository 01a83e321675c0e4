import { useRef, useState, type CSSProperties, type ReactNode } from 'react';
import { MdFavorite } from 'react-icons/md';
import type { Point } from '../../../core/pixels/geometry.ts';
import styles from './HeartOverlay.module.css';

interface Heart {
  readonly id: number;
  readonly x: number;
  readonly y: number;
  readonly angle: number;
}

interface Hearts {
  /** Place this on top of the content that can be liked. */
  readonly overlay: ReactNode;
  /** Shows a rising heart at a point on the screen. */
  readonly burst: (point: Point) => void;
}

/** The hearts shown on a double tap. */
export function useHearts(): Hearts {
  const [hearts, setHearts] = useState<readonly Heart[]>([]);
  const layer = useRef<HTMLDivElement>(null);
  const count = useRef(0);
  const overlay = (
    <div ref={layer} className={styles.hearts} aria-hidden="true">
      {hearts.map(({ id, x, y, angle }) => (
        <span
          key={id}
          className={styles.heart}
          style={{ left: x, top: y, '--angle': `${angle}deg` } as CSSProperties}
          onAnimationEnd={() => setHearts((all) => all.filter((heart) => heart.id !== id))}
        >
          <MdFavorite />
        </span>
      ))}
    </div>
  );
  const burst: Hearts['burst'] = ({ x, y }) => {
    const box = layer.current?.getBoundingClientRect();
    if (!box) return;
    count.current += 1;
    const heart = { id: count.current, x: x - box.x, y: y - box.y, angle: (Math.random() - 0.5) * 60 };
    setHearts((all) => [...all, heart]);
  };
  return { overlay, burst };
}
