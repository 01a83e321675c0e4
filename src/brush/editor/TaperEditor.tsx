import { useRef, type PointerEvent } from 'react';
import { sliderOf } from '../../ui/slider.ts';
import type { CompleteBrush } from '../model/brush.ts';
import { round } from './parameters.ts';
import styles from './TaperEditor.module.css';

interface TaperEditorProps {
  readonly brush: CompleteBrush;
  /** Called with every move. */
  readonly onChange: (change: { readonly taperHS: number } | { readonly taperTS: number }) => void;
  readonly onChangeEnd: () => void;
}

/* In units of the SVG, which is stretched to the available width. */
const width = 264;
const height = 44;
/** The distance between the line's ends and the edge. Each end can taper over a third of the line. */
const inset = 28;
const reach = (width - 2 * inset) / 3;
const halfThickness = 5.5;

/** Shows a stroke with two handles that set how long its ends taper. */
export function TaperEditor({ brush, onChange, onChangeEnd }: TaperEditorProps) {
  const strip = useRef<HTMLDivElement>(null);
  const { taperHS, taperHSP, taperTS, taperTSP } = brush;
  const places = {
    taperHS: inset + (reach * taperHS) / 100,
    taperTS: width - inset - (reach * taperTS) / 100,
  };

  const handle = (key: 'taperHS' | 'taperTS', label: string) => {
    const { setPlace, props } = sliderOf({
      label,
      text: `${brush[key]}%`,
      value: brush[key],
      range: [0, 100],
      step: 1,
      onChange: (value) =>
        onChange(key === 'taperHS' ? { taperHS: round(value) } : { taperTS: round(value) }),
      onChangeEnd,
    });
    const move = (event: PointerEvent<HTMLElement>) => {
      if (!event.currentTarget.hasPointerCapture(event.pointerId)) return;
      const box = strip.current!.getBoundingClientRect();
      const x = ((event.clientX - box.left) / box.width) * width;
      setPlace((key === 'taperHS' ? x - inset : width - inset - x) / reach);
    };
    return (
      <i
        {...props}
        className={styles.handle}
        style={{ left: `${(places[key] / width) * 100}%` }}
        onPointerDown={(event) => event.currentTarget.setPointerCapture(event.pointerId)}
        onPointerMove={move}
        onLostPointerCapture={onChangeEnd}
      />
    );
  };
  return (
    <div className={styles.taper}>
      <h3>压力维度</h3>
      <div ref={strip} className={styles.strip}>
        <svg viewBox={`0 0 ${width} ${height}`} preserveAspectRatio="none">
          <path d={outlineOf([taperHS, taperHSP], [taperTS, taperTSP])} />
          <path
            className={styles.guides}
            d={`M${places.taperHS} 0V${height}M${places.taperTS} 0V${height}`}
          />
        </svg>
        {handle('taperHS', '头部锥度')}
        {handle('taperTS', '尾部锥度')}
      </div>
    </div>
  );
}

type Taper = readonly [length: number, strength: number];

/** Tapers the line as the engine does: it is narrowest at the tip. */
function outlineOf(start: Taper, end: Taper): string {
  const narrow = (way: number, [length, strength]: Taper) => {
    const rest = length > 0 ? 1 - Math.min(1, way / ((reach * length) / 100)) : 0;
    return 1 - (strength || 1) * rest * rest;
  };
  const upper: string[] = [];
  const lower: string[] = [];
  for (let x = inset; x <= width - inset; x += 2) {
    const thickness = halfThickness * Math.min(narrow(x - inset, start), narrow(width - inset - x, end));
    upper.push(`${x} ${(height / 2 - thickness).toFixed(2)}`);
    lower.push(`${x} ${(height / 2 + thickness).toFixed(2)}`);
  }
  return `M${upper.join('L')}L${lower.toReversed().join('L')}Z`;
}
