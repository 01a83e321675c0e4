import type { Ref } from 'react';
import { completeBrush, readBrush } from '../../../brush/model/brush.ts';
import { useValue } from '../../../ui/hooks.ts';
import type { Drawing } from '../drawing.ts';
import styles from './BrushCursor.module.css';

interface BrushCursorProps {
  readonly drawing: Drawing;
  /** Whoever hears the pointer moves the cursor, and shows it. */
  readonly ref: Ref<HTMLDivElement>;
}

/** As wide as the brush, for those who see where they point before they draw. */
export function BrushCursor({ drawing, ref }: BrushCursorProps) {
  const { tool, ...brushes } = useValue(drawing.brushes);
  const scale = useValue(drawing.viewport)?.scale ?? 1;
  const { currentSize } = completeBrush(readBrush(brushes[tool].properties));
  const size = Math.max(5, currentSize * scale);
  return (
    <div ref={ref} className={styles.cursor} hidden>
      <i style={{ width: size, height: size }} />
    </div>
  );
}
