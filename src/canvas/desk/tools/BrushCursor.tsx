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
  /** For `moveCursor`. */
  readonly ref: Ref<HTMLDivElement>;
}

/** The angle that the tip follows, by the brush's `imgRotate`. */
const angleVariables: Readonly<Record<number, string>> = { 1: '--direction', 3: '--azimuth', 4: '--barrel' };

/** Shows the size and the tip of the brush under a mouse or pen. */
export function BrushCursor({ drawing, ref }: BrushCursorProps) {
  const { tool, ...brushes } = useValue(drawing.brushes);
  const { scale = 1, angle = 0 } = useValue(drawing.viewport) ?? {};
  const { properties } = brushes[tool];
  const tip = useBrushTip(drawing, properties);
  const { currentSize, imgRotate, imgAngle } = completeBrush(readBrush(properties));
  const size = Math.max(5, currentSize * scale);
  const side = size / headSpan;
  // The picture of a tip with a fixed angle is already rotated, so it only turns with the document.
  const variable = angleVariables[imgRotate];
  const rotate = variable ? `calc(var(${variable}, 0rad) - ${imgAngle}deg)` : `${angle}deg`;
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

/** Long enough for the stroke's first frames. */
const restMs = 100;
let resting: ReturnType<typeof setTimeout> | undefined;

/**
 * Hides the cursor soon after a stroke begins. If the page changed during the stroke, the browser might draw the screen
 * before the engine has drawn the newest part, and the stroke would lag until the pen pauses.
 */
export function restCursor(cursor: HTMLElement): void {
  clearTimeout(resting);
  resting = setTimeout(() => (cursor.hidden = true), restMs);
}

/** Moves the cursor to the pointer, and updates the angles that its tip may follow. */
export function moveCursor(cursor: HTMLElement, event: PointerEvent): void {
  const { pointerType, clientX, clientY, movementX, movementY, twist, buttons } = event;
  if (buttons !== 0) return;
  clearTimeout(resting);
  cursor.hidden = pointerType === 'touch';
  const { style } = cursor;
  style.translate = `${clientX}px ${clientY}px`;
  const azimuth = pointerType === 'pen' ? leanOf(event).azimuth : 0;
  style.setProperty('--azimuth', `${azimuth}rad`);
  style.setProperty('--barrel', twist ? `${twist}deg` : `${azimuth}rad`);
  // Ignore the trembling of a resting hand.
  if (Math.hypot(movementX, movementY) < 2) return;
  style.setProperty('--direction', `${Math.atan2(movementY, movementX)}rad`);
}
