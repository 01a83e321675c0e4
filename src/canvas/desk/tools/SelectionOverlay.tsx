import { useRef, useState } from 'react';
import { distance, type Point } from '../../../core/pixels/geometry.ts';
import { container } from '../../../core/state.ts';
import { useValue } from '../../../ui/hooks.ts';
import { useDrawing } from '../tool.ts';
import { ToolOverlay } from '../ToolOverlay.tsx';
import { selectionOf, type SelectionToolKind } from './selection.ts';
import styles from './SelectionOverlay.module.css';

/** In logical pixels. A tap with the magic wand may move this far. */
const tapSlop = 6;
/** Smaller shapes are ignored. */
const leastShape = 4;
/** A lasso closes when it gets this close to its start. */
const lassoReach = 18;

/** Draws the shape under the finger. When the finger lifts, the engine selects it. */
export function SelectionOverlay() {
  const drawing = useDrawing();
  const viewport = useValue(drawing.viewport);
  const { kind } = useValue(selectionOf(drawing));
  const selection = container.controller(selectionOf(drawing));
  /** In document pixels, so that the shape moves with the document. */
  const [shown, show] = useState<readonly Point[]>([]);
  /** A quick tap is over before React has rendered `shown`. */
  const shape = useRef(shown);
  const draw = (points: readonly Point[]) => {
    shape.current = points;
    show(points);
  };
  const isClosed = (points: readonly Point[]) => isBackAtStart(points, lassoReach / viewport!.scale);
  const extend = (at: Point) => {
    const point = viewport!.toDocument(at);
    const points = shape.current;
    if (kind !== 'lasso') draw([points[0] ?? point, point]);
    // Once the lasso is closed, it ignores further movement.
    else if (points.length < 6 || !isClosed(points)) draw([...points, point]);
  };
  const release = () => {
    const points = shape.current;
    const [first, last] = [points[0], points.at(-1)];
    if (!viewport || !first || !last) return;
    const reach = Math.max(...points.map((point) => distance(point, first))) * viewport.scale;
    // An open lasso stays visible until the next one begins.
    if (kind === 'lasso' && reach >= leastShape && !isClosed(points)) return;
    draw([]);
    if (kind === 'magic') {
      if (reach <= tapSlop) void selection.selectSimilar(last);
    } else if (reach < leastShape) return;
    else if (kind === 'lasso') selection.selectLasso(points);
    else selection.selectShape(first, last);
  };
  return (
    <ToolOverlay
      cancelsLongDrags
      onPress={(at) => {
        if (!viewport) return false;
        selection.endAdjustment(false);
        draw([viewport.toDocument(at)]);
        return true;
      }}
      onDrag={extend}
      onRelease={release}
      onCancel={() => draw([])}
    >
      {viewport && shown.length > 1 && kind !== 'magic' && (
        <svg className={styles.shape}>
          <g transform={`matrix(${viewport.matrix.join()})`}>
            {(kind === 'lasso' ? ['trail'] : ['light', 'dark']).map((name) => (
              <path key={name} className={styles[name]} d={pathOf(kind, shown)} />
            ))}
          </g>
          {kind === 'lasso' && <LassoStart at={viewport.toScreen(shown[0]!)} isReached={isClosed(shown)} />}
        </svg>
      )}
    </ToolOverlay>
  );
}

/** Whether the line has left its start and come back to it. */
function isBackAtStart(points: readonly Point[], reach: number): boolean {
  const [first, last] = [points[0]!, points.at(-1)!];
  return distance(first, last) <= reach && points.some((point) => distance(first, point) > reach);
}

/** Marks the start of the lasso, with a ring once the lasso is closed. */
function LassoStart({ at: { x, y }, isReached }: { readonly at: Point; readonly isReached: boolean }) {
  return (
    <>
      <circle className={styles.start} cx={x} cy={y} r={5} />
      {isReached && <circle className={styles.ring} cx={x} cy={y} r={lassoReach} />}
    </>
  );
}

function pathOf(kind: SelectionToolKind, points: readonly Point[]): string {
  if (kind === 'lasso') return `M${points.map(({ x, y }) => `${x} ${y}`).join('L')}`;
  const [first, last] = [points[0]!, points.at(-1)!];
  if (kind === 'rectangle') return `M${first.x} ${first.y}H${last.x}V${last.y}H${first.x}Z`;
  const [width, height] = [Math.abs(last.x - first.x), Math.abs(last.y - first.y)];
  const half = (x: number) => `A${width} ${height} 0 0 1 ${first.x + x} ${first.y}`;
  return `M${first.x - width} ${first.y}${half(width)}${half(-width)}Z`;
}
