import type { CSSProperties, Ref } from 'react';
import { headSpan } from '../../../brush/model/bake.ts';
import { completeBrush, readBrush } from '../../../brush/model/brush.ts';
import { AppCachedImage } from '../../../ui/AppImage.tsx';
import { useValue } from '../../../ui/hooks.ts';
import type { Drawing } from '../drawing.ts';
import { leanOf } from '../../../core/drawing/pointerInput.ts';
import styles from './BrushCursor.module.css';
import { useBrushTip } from './useBrushTip.ts';

interface BrushCursorProps {
  readonly drawing: Drawing;
  /** Whoever hears the pointer moves the cursor with `moveCursor`. */
  readonly ref: Ref<HTMLDivElement>;
}

/** What a head turns with, by the way that its brush has it turn. */
const turns: Readonly<Record<number, string>> = { 1: '--direction', 3: '--azimuth', 4: '--barrel' };

/** As wide as the brush, and with its head, for those who see where they point before they draw. */
export function BrushCursor({ drawing, ref }: BrushCursorProps) {
  const { tool, ...brushes } = useValue(drawing.brushes);
  const { scale = 1, angle = 0 } = useValue(drawing.viewport) ?? {};
  const { properties } = brushes[tool];
  const tip = useBrushTip(drawing, properties);
  const { currentSize, imgRotate, imgAngle } = completeBrush(readBrush(properties));
  const size = Math.max(5, currentSize * scale);
  const side = size / headSpan;
  // One that keeps its angle has it in its picture, and turns with the document.
  const turn = turns[imgRotate];
  const rotate = turn ? `calc(var(${turn}, 0rad) - ${imgAngle}deg)` : `${angle}deg`;
  return (
    <div ref={ref} className={styles.cursor} hidden>
      <i style={{ width: size, height: size }} />
      {tip !== undefined && size > 12 && (
        <span style={{ width: side, height: side, rotate } as CSSProperties}>
          <AppCachedImage url={tip} width={side} height={side} fit="contain" placeholder={null} />
        </span>
      )}
    </div>
  );
}

/** Takes it to the pointer, and turns it by the way that this goes, or by the pen. */
export function moveCursor(cursor: HTMLElement, event: PointerEvent): void {
  const { pointerType, clientX, clientY, movementX, movementY, twist, buttons } = event;
  cursor.hidden = pointerType === 'touch';
  cursor.toggleAttribute('data-pressed', buttons !== 0);
  const { style } = cursor;
  style.translate = `${clientX}px ${clientY}px`;
  const azimuth = pointerType === 'pen' ? leanOf(event).azimuth : 0;
  style.setProperty('--azimuth', `${azimuth}rad`);
  style.setProperty('--barrel', twist ? `${twist}deg` : `${azimuth}rad`);
  // A hand that rests trembles.
  if (Math.hypot(movementX, movementY) < 2) return;
  style.setProperty('--direction', `${Math.atan2(movementY, movementX)}rad`);
}
