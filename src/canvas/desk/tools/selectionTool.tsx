import { useEffect, type ReactNode } from 'react';
import {
  MdAddCircleOutline,
  MdAutoFixHigh,
  MdBlurOn,
  MdContentCopy,
  MdDeselect,
  MdFlip,
  MdOpenInFull,
  MdRemoveCircleOutline,
} from 'react-icons/md';
import { container } from '../../../core/state.ts';
import { AppButton } from '../../../ui/AppButton.tsx';
import { FloatingPanel } from '../../../ui/FloatingPanel.tsx';
import { useValue } from '../../../ui/hooks.ts';
import { ToolButton } from '../../controls/ToolCapsule.tsx';
import { useShortcuts } from '../shortcuts.ts';
import { useDrawing, type DeskTool, type PanelFrame } from '../tool.ts';
import {
  selectionOf,
  type Adjustment,
  type SelectionCombineMode,
  type SelectionToolKind,
} from './selection.ts';
import { SelectionOverlay } from './SelectionOverlay.tsx';
import styles from './SelectionTool.module.css';

/** Selects an area. Strokes, fills and transforms then only change that area. */
export const selectionTool: DeskTool = { name: 'selection', Button, Panel, Overlay };

function Button() {
  const drawing = useDrawing();
  const { tool, panels } = useValue(drawing.toolbox);
  const isSelected = tool === 'selection';
  const { hasSelection } = useValue(selectionOf(drawing));
  const selection = container.controller(selectionOf(drawing));
  const toolbox = container.controller(drawing.toolbox);
  const take = () => {
    selection.take();
    toolbox.togglePanel('selection');
  };
  useShortcuts({ l: () => !isSelected && take(), 'mod+d': () => selection.clear() });
  return (
    <ToolButton
      label="选区"
      isOn={isSelected}
      isOpen={panels.open.includes('selection')}
      hint={isSelected && hasSelection ? '取消选区' : undefined}
      onTap={() => {
        if (!isSelected) take();
        else if (hasSelection) selection.clear();
        else toolbox.togglePanel('selection');
      }}
    >
      <LassoIcon />
    </ToolButton>
  );
}

const kinds: readonly (readonly [SelectionToolKind, string, ReactNode])[] = [
  ['magic', '魔棒', <MdAutoFixHigh key="magic" />],
  ['lasso', '套索', <LassoIcon key="lasso" />],
  ['oval', '椭圆', <DashedIcon key="oval" isRound />],
  ['rectangle', '矩形', <DashedIcon key="rectangle" />],
];

const modes: readonly (readonly [SelectionCombineMode, string, ReactNode])[] = [
  ['add', '添加', <MdAddCircleOutline key="add" />],
  ['subtract', '移除', <MdRemoveCircleOutline key="subtract" />],
  ['invert', '反选', <MdFlip key="invert" />],
];

function Panel(frame: PanelFrame) {
  const drawing = useDrawing();
  const { kind, mode, hasSelection, adjustment } = useValue(selectionOf(drawing));
  const selection = container.controller(selectionOf(drawing));
  // Closing the panel cancels an adjustment that wasn't applied.
  useEffect(() => () => selection.endAdjustment(false), [selection]);
  if (adjustment) {
    return (
      <FloatingPanel {...frame} title={adjustment.kind === 'extend' ? '扩展选区' : '羽化'} width={300}>
        <EdgeSettings
          adjustment={adjustment}
          onChange={(next) => selection.changeAdjustment(next)}
          onEnd={(keeps) => selection.endAdjustment(keeps)}
        />
      </FloatingPanel>
    );
  }
  const action = (label: string, icon: ReactNode, act: () => void) => (
    <button disabled={!hasSelection} onClick={act}>
      {icon}
      {label}
    </button>
  );
  return (
    <FloatingPanel {...frame} title="套索" width={300}>
      <div className={styles.row} role="group" aria-label="选区工具">
        {kinds.map(([value, label, icon]) => (
          <button key={value} aria-pressed={value === kind} onClick={() => selection.chooseKind(value)}>
            {icon}
            {label}
          </button>
        ))}
      </div>
      <div className={styles.row} role="group" aria-label="组合方式">
        {modes.map(([value, label, icon]) => (
          <button key={value} aria-pressed={value === mode} onClick={() => selection.chooseMode(value)}>
            {icon}
            {label}
          </button>
        ))}
        {action('清除', <MdDeselect />, () => selection.clear())}
      </div>
      <div className={styles.row} role="group" aria-label="选区操作">
        {action('扩展', <MdOpenInFull />, () => selection.adjust('extend'))}
        {action('羽化', <MdBlurOn />, () => selection.adjust('feather'))}
        {action('复制', <MdContentCopy />, () => selection.copy())}
      </div>
    </FloatingPanel>
  );
}

interface EdgeSettingsProps {
  readonly adjustment: Adjustment;
  readonly onChange: (adjustment: Adjustment) => void;
  readonly onEnd: (keeps: boolean) => void;
}

function EdgeSettings({ adjustment, onChange, onEnd }: EdgeSettingsProps) {
  const { kind, pixels } = adjustment;
  const isExtending = kind === 'extend';
  return (
    <div className={styles.adjustment}>
      <label>
        像素
        <input
          type="range"
          min={isExtending ? -20 : 0}
          max={isExtending ? 20 : 64}
          value={pixels}
          onChange={({ target }) => onChange({ ...adjustment, pixels: Number(target.value) })}
        />
        <output>{isExtending ? pixels : `${pixels} px`}</output>
      </label>
      {isExtending && (
        <div className={styles.corners}>
          {[false, true].map((isRound) => (
            <button
              key={String(isRound)}
              aria-pressed={adjustment.isRound === isRound}
              onClick={() => onChange({ ...adjustment, isRound })}
            >
              {isRound ? '圆角' : '直角'}
            </button>
          ))}
        </div>
      )}
      <div className={styles.buttons}>
        <AppButton type="glass" height={44} onTap={() => onEnd(false)}>
          取消
        </AppButton>
        <AppButton height={44} onTap={() => onEnd(true)}>
          应用
        </AppButton>
      </div>
    </div>
  );
}

function Overlay() {
  const drawing = useDrawing();
  const isSelected = useValue(drawing.toolbox).tool === 'selection';
  const { kind } = useValue(selectionOf(drawing));
  return isSelected && <SelectionOverlay key={kind} />;
}

function LassoIcon() {
  return (
    <svg viewBox="0 0 24 24" width="1em" height="1em" fill="none" stroke="currentColor" aria-hidden="true">
      <g strokeWidth="2" strokeLinecap="round">
        <path
          d="M8.5 15.6C5.3 14.7 3 12.6 3 10c0-3.6 4-6.5 9-6.5s9 2.9 9 6.5-4 6.5-9 6.5"
          strokeDasharray="4 3.2"
        />
        <path d="M10.2 16.4a2.1 2.1 0 1 0-3 1.9c1.6.6 2.200 1.500 1.200 2.700" />
      </g>
    </svg>
  );
}

function DashedIcon({ isRound = false }: { readonly isRound?: boolean }) {
  return (
    <svg viewBox="0 0 24 24" width="1em" height="1em" fill="none" stroke="currentColor" aria-hidden="true">
      <rect
        x={isRound ? 2.5 : 4}
        y={isRound ? 5 : 4}
        width={isRound ? 19 : 16}
        height={isRound ? 14 : 16}
        rx={isRound ? 9.5 : 1}
        ry={isRound ? 7 : 1}
        strokeWidth="2"
        strokeDasharray="3.6 2.4"
      />
    </svg>
  );
}
