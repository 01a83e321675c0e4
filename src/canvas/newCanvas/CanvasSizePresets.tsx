import type { CSSProperties } from 'react';
import type { Size } from '../../core/pixels/geometry.ts';
import styles from './CanvasSizePresets.module.css';

export interface CanvasSizePreset extends Size {
  /** The aspect ratio. */
  readonly label: string;
  readonly isRecommended?: boolean;
}

export const defaultCanvasSizePreset: CanvasSizePreset = {
  label: '3:4',
  width: 1536,
  height: 2048,
  isRecommended: true,
};

const canvasSizePresets: readonly CanvasSizePreset[] = [
  defaultCanvasSizePreset,
  { label: '4:3', width: 2048, height: 1536 },
  { label: '9:16', width: 1282, height: 2364 },
  { label: '16:9', width: 2364, height: 1282 },
  { label: '1:1', width: 2048, height: 2048 },
];

interface CanvasSizePresetsProps {
  readonly onChoose: (preset: CanvasSizePreset) => void;
  /** Marks the preset of this size. Without it, a tap leads on at once, and nothing is marked. */
  readonly selected?: Size;
}

export function CanvasSizePresets({ onChoose, selected }: CanvasSizePresetsProps) {
  return canvasSizePresets.map((preset) => {
    const { label, width, height, isRecommended } = preset;
    return (
      <button
        key={label}
        type="button"
        className={styles.preset}
        aria-pressed={selected && selected.width === width && selected.height === height}
        onClick={() => onChoose(preset)}
        style={{ '--ratio': width / height } as CSSProperties}
      >
        <i />
        {label}
        {isRecommended && <em>推荐</em>}
        <span>
          {width} x {height}
        </span>
      </button>
    );
  });
}
