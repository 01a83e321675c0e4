import { useRef, useState, type PointerEvent, type ReactNode } from 'react';
import { MdArrowBackIosNew, MdBrush, MdLayers } from 'react-icons/md';
import { formatCssColor, type Argb } from '../../core/format.ts';
import { AppLogger } from '../../core/log.ts';
import styles from './ToolCapsule.module.css';

interface ToolCapsuleProps {
  readonly color: Argb;
  readonly tool: 'brush' | 'eraser';
  /** The colour panel is open, or a colour is looked for on the canvas. */
  readonly isColorActive: boolean;
  readonly isLayerPanelOpen: boolean;
  readonly onColor: () => void;
  /** The colour was dragged to a place of the window. */
  readonly onDropColor: (x: number, y: number) => void;
  readonly onBrush: () => void;
  readonly onEraser: () => void;
  readonly onLayers: () => void;
}

/** The tools above a canvas. */
export function ToolCapsule(props: ToolCapsuleProps) {
  const { color, tool, isColorActive, isLayerPanelOpen, onColor, onDropColor } = props;
  return (
    <div className={styles.capsule} role="toolbar" aria-label="工具">
      <ColorButton color={color} isOn={isColorActive} onTap={onColor} onDrop={onDropColor} />
      <ToolButton label="画笔" isOn={tool === 'brush'} onTap={props.onBrush}>
        <MdBrush />
      </ToolButton>
      <ToolButton label="橡皮擦" isOn={tool === 'eraser'} onTap={props.onEraser}>
        <EraserIcon />
      </ToolButton>
      <ToolButton label="图层" isOn={isLayerPanelOpen} onTap={props.onLayers}>
        <MdLayers />
      </ToolButton>
    </div>
  );
}

interface ToolButtonProps {
  readonly label: string;
  readonly isOn: boolean;
  readonly onTap: () => void;
  readonly children: ReactNode;
}

function ToolButton({ label, isOn, onTap, children }: ToolButtonProps) {
  return (
    <button
      className={styles.tool}
      aria-label={label}
      aria-pressed={isOn}
      onClick={() => {
        AppLogger.debug(`[LiquidToolCapsulePanel] 点击工具按钮 ${label}`);
        onTap();
      }}
    >
      <span>{children}</span>
    </button>
  );
}

interface ColorButtonProps {
  readonly color: Argb;
  readonly isOn: boolean;
  readonly onTap: () => void;
  readonly onDrop: (x: number, y: number) => void;
}

/** A pull by less is a tap. */
const dragStart = 8;

/** Opens the colours, and can be dragged: the colour is poured out where it is dropped. */
function ColorButton({ color, isOn, onTap, onDrop }: ColorButtonProps) {
  const start = useRef<{ readonly x: number; readonly y: number } | undefined>(undefined);
  /** The click that follows a drag is none. */
  const hasDragged = useRef(false);
  const [drag, setDrag] = useState<{ readonly x: number; readonly y: number; readonly isOut: boolean }>();
  const follow = ({ clientX: x, clientY: y, currentTarget }: PointerEvent) => {
    const from = start.current;
    if (!from || (!drag && Math.hypot(x - from.x, y - from.y) < dragStart)) return;
    hasDragged.current = true;
    const bar = currentTarget.parentElement!.getBoundingClientRect();
    setDrag({ x, y, isOut: x < bar.left || x > bar.right || y < bar.top || y > bar.bottom });
  };
  const end = () => {
    start.current = undefined;
    setDrag(undefined);
  };
  return (
    <button
      className={styles.tool}
      data-color=""
      aria-label="颜色"
      aria-pressed={isOn}
      onPointerDown={({ clientX: x, clientY: y, currentTarget, pointerId }) => {
        currentTarget.setPointerCapture(pointerId);
        start.current = { x, y };
        hasDragged.current = false;
      }}
      onPointerMove={follow}
      onPointerUp={() => {
        if (drag?.isOut) onDrop(drag.x, drag.y);
        end();
      }}
      onPointerCancel={end}
      onClick={() => {
        if (hasDragged.current) return;
        AppLogger.debug('[LiquidToolCapsulePanel] 点击颜色按钮');
        onTap();
      }}
    >
      <span>
        <i style={{ background: formatCssColor(color) }} />
      </span>
      {drag && (
        <i
          className={styles.drop}
          data-out={drag.isOut || undefined}
          style={{ left: drag.x, top: drag.y, background: formatCssColor(color) }}
        />
      )}
    </button>
  );
}

/** The way out of a canvas. */
export function TopBarBackButton({ onTap }: { readonly onTap: () => void }) {
  return (
    <button className={styles.round} aria-label="返回" onClick={onTap}>
      <MdArrowBackIosNew />
    </button>
  );
}

/** The icon family has none. */
function EraserIcon() {
  return (
    <svg viewBox="0 0 24 24" width="1em" height="1em" fill="currentColor" aria-hidden="true">
      <path d="M16.24 3.56l4.2 4.2a2 2 0 0 1 0 2.83L12.03 19H20v2H7.4l-3.84-3.84a2 2 0 0 1 0-2.83L14.41 3.56a1.3 1.3 0 0 1 1.83 0zM8.5 12.2l-3.5 3.55L8.24 19H9.2l3.95-3.95z" />
    </svg>
  );
}
