import { formatCssColor, type Argb } from '../../core/color.ts';
import { clamp, type Pixels, type Point } from '../../core/pixels/geometry.ts';
import styles from './EyedropperLoupe.module.css';
import { PixelsView } from './PixelsView.tsx';

/** Half of its width, in logical pixels. */
const radius = 42;
/** How far the loupe's centre is from the finger, so that all of the loupe stays visible. */
const lift = 76;

/** Keeps the whole loupe inside an area. */
export function clampLoupeCentre({ x, y }: Point, width: number, height: number): Point {
  const within = (place: number, length: number) =>
    clamp(place - radius, 0, Math.max(0, length - 2 * radius)) + radius;
  return { x: within(x, width), y: within(y, height) };
}

/** Also moves the loupe above the finger or, at the upper edge, below it. */
export function liftPointForLoupe({ x, y }: Point, width: number, height: number): Point {
  return clampLoupeCentre({ x, y: y < lift + radius ? y + lift : y - lift }, width, height);
}

interface EyedropperLoupeProps extends Point {
  readonly color: Argb;
  /** The screen pixels around the point. */
  readonly pixels: Pixels;
}

/** Magnifies the canvas around a point. The ring has the colour at that point. */
export function EyedropperLoupe({ x, y, color, pixels }: EyedropperLoupeProps) {
  return (
    <div className={styles.loupe} style={{ left: x, top: y, borderColor: formatCssColor(color) }}>
      <PixelsView pixels={pixels} />
    </div>
  );
}
