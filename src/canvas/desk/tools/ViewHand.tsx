import { useRef } from 'react';
import type { Point } from '../../../core/pixels/geometry.ts';
import type { DrawingEngine } from '../../../core/drawing/engine.ts';
import styles from './ViewHand.module.css';

interface ViewHandProps {
  readonly engine: DrawingEngine;
  readonly action: 'move' | 'turn';
}

/** Moves or rotates the document with a single pointer, such as a mouse. */
export function ViewHand({ engine, action }: ViewHandProps) {
  const last = useRef<Point | undefined>(undefined);
  return (
    <div
      className={styles.hand}
      data-action={action}
      onPointerDown={({ clientX: x, clientY: y, currentTarget, pointerId }) => {
        currentTarget.setPointerCapture(pointerId);
        last.current = { x, y };
      }}
      onPointerMove={({ clientX: x, clientY: y, currentTarget }) => {
        const from = last.current;
        if (!from) return;
        last.current = { x, y };
        if (action === 'move') {
          engine.tell('view', 'move', from, { x, y }, 1, 0);
          return;
        }
        const middle = { x: currentTarget.clientWidth / 2, y: currentTarget.clientHeight / 2 };
        const angle = (point: typeof from) => Math.atan2(point.y - middle.y, point.x - middle.x);
        engine.tell('view', 'move', middle, middle, 1, angle({ x, y }) - angle(from));
      }}
      onPointerUp={() => (last.current = undefined)}
      onPointerCancel={() => (last.current = undefined)}
    />
  );
}
