import { useRef, useState, type PointerEvent } from 'react';
import { clamp } from '../../core/pixels/geometry.ts';
import { preferences } from '../../core/storage.ts';
import styles from './panelWidth.module.css';

const storageKey = 'canvas_ai_panel_width_v1';
const defaultWidth = 352;

/** Between a third and a half of the screen. */
function clampWidth(width: number): number {
  return Math.round(clamp(width, innerWidth / 3, innerWidth / 2));
}

/** The panel's width, for all canvases. */
export function usePanelWidth(): readonly [width: number, change: (width: number) => void] {
  const [width, setWidth] = useState(() => preferences.getInt(storageKey, defaultWidth));
  const change = (next: number) => {
    setWidth(clampWidth(next));
    preferences.set(storageKey, clampWidth(next));
  };
  return [clampWidth(width), change];
}

interface WidthHandleProps {
  readonly width: number;
  /** At the panel's right edge instead of the left one. */
  readonly isRight: boolean;
  readonly onChange: (width: number) => void;
}

export function WidthHandle({ width, isRight, onChange }: WidthHandleProps) {
  const start = useRef<{ readonly x: number; readonly width: number } | undefined>(undefined);
  const end = () => (start.current = undefined);
  return (
    <div
      className={styles.handle}
      data-right={isRight || undefined}
      role="separator"
      aria-label="面板宽度"
      aria-orientation="vertical"
      aria-valuenow={width}
      onPointerDown={(event: PointerEvent<HTMLElement>) => {
        event.currentTarget.setPointerCapture(event.pointerId);
        start.current = { x: event.clientX, width };
      }}
      onPointerMove={({ clientX }) => {
        if (start.current) onChange(start.current.width + (clientX - start.current.x) * (isRight ? 1 : -1));
      }}
      onPointerUp={end}
      onPointerCancel={end}
    />
  );
}
