import { useState } from 'react';
import { formatCssColor, type Argb } from '../../core/color.ts';
import { FloatingPanel } from '../../ui/FloatingPanel.tsx';
import { useLayout } from '../../ui/theme.ts';
import styles from './ColorPanel.module.css';
import { ColorPicker } from './ColorPicker.tsx';

const white: Argb = 0xffffffff;

const basicColors: readonly (readonly [Argb, string])[] = [
  [white, '白色'],
  [0xfffff4d4, '米色'],
  [0xfffce0c2, '浅杏色'],
  [0xfff2d4bc, '浅肤色'],
  [0xffe1b08e, '肤色'],
  [0xffca7862, '赭红色'],
  [0xff9f6151, '棕色'],
  [0xff682420, '深棕色'],
  [0xff3f0901, '黑褐色'],
  [0xff000000, '黑色'],
  [0xffff1744, '红色'],
  [0xffff9800, '橙色'],
  [0xffffca28, '黄色'],
  [0xff66bb6a, '绿色'],
  [0xff00acc1, '青色'],
  [0xff3f51b5, '蓝色'],
  [0xff8e24aa, '紫色'],
  [0xffe91e63, '玫红色'],
];

interface ColorPanelProps {
  readonly color: Argb;
  /** Newest first. */
  readonly recentColors: readonly Argb[];
  readonly isPinned: boolean;
  readonly onTogglePinned: () => void;
  /** Called for every movement. */
  readonly onChange: (color: Argb) => void;
  /** A tap on a palette colour, which also closes the panel. */
  readonly onPick: (color: Argb) => void;
  readonly onClose: () => void;
}

export function ColorPanel({ color, recentColors, onChange, onPick, ...panel }: ColorPanelProps) {
  const { isExpanded, isLandscape } = useLayout();
  const isLow = !isExpanded && isLandscape;
  const [lastColor, setLastColor] = useState(color);
  if (color !== white && color !== lastColor) setLastColor(color);
  const tile = ([value, name]: readonly [Argb, string]) => (
    <button
      key={value}
      aria-label={name}
      aria-pressed={value === color}
      style={{ background: formatCssColor(value) }}
      onClick={() => onPick(value)}
    />
  );
  const swatch = (value: Argb, label: string, isOn: boolean) => (
    <button aria-label={label} aria-pressed={isOn} onClick={() => onChange(value)}>
      <i style={{ background: formatCssColor(value) }} />
    </button>
  );
  return (
    <FloatingPanel
      title="颜色"
      width={isLow ? 560 : 268}
      {...panel}
      beside={
        <div className={styles.pair}>
          {swatch(lastColor, '当前颜色', color !== white)}
          {swatch(white, '白色', color === white)}
        </div>
      }
    >
      <div className={styles.body} data-low={isLow || undefined}>
        <ColorPicker color={color} onChange={onChange} />
        <div className={styles.palettes}>
          <h3>基础色板</h3>
          <div className={styles.palette}>{basicColors.map(tile)}</div>
          {recentColors.length > 0 && (
            <>
              <h3>最近颜色</h3>
              <div className={styles.palette}>
                {recentColors.map((recent) => tile([recent, `最近颜色 ${formatCssColor(recent)}`]))}
              </div>
            </>
          )}
        </div>
      </div>
    </FloatingPanel>
  );
}
