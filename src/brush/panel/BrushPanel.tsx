import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import { MdAdd, MdMoreHoriz } from 'react-icons/md';
import type { BrushCatalogGroup } from '../../core/host/drawingPage/brushes.ts';
import { AppCachedImage } from '../../ui/AppImage.tsx';
import { FloatingPanel, PanelButton } from '../../ui/FloatingPanel.tsx';
import { useLongPress } from '../../ui/longPress.ts';
import { LoadingSpinner } from '../../ui/LoadingSpinner.tsx';
import styles from './BrushPanel.module.css';

interface BrushPanelProps {
  readonly title?: string;
  /** Undefined while they are loading. */
  readonly groups: readonly BrushCatalogGroup[] | undefined;
  /** Set if loading has failed. */
  readonly onRetry?: (() => void) | undefined;
  readonly selectedBrushId: string | undefined;
  readonly onSelect: (brushId: string) => void;
  /** Called with the visible brushes whose sample strokes are missing. */
  readonly onStrokesMissing?: ((brushIds: readonly string[]) => void) | undefined;
  /** Undefined if brushes can't be edited here. */
  readonly editing?: BrushPanelEditing | undefined;
  readonly isPinned: boolean;
  readonly onTogglePinned: () => void;
  readonly onClose: () => void;
}

interface BrushPanelEditing {
  /** Called on a long press. */
  readonly onEdit: (brushId: string) => void;
  readonly onAdd: (groupId: string) => void;
  readonly onMore: (groupId: string) => void;
}

/** Shows the groups, and the brushes of the open group with their sample strokes. */
export function BrushPanel(props: BrushPanelProps) {
  const {
    title = '笔刷',
    groups,
    onRetry,
    selectedBrushId,
    onSelect,
    onStrokesMissing,
    editing,
    ...panel
  } = props;
  const groupOf = (brushId: string | undefined) =>
    groups?.find(({ brushes }) => brushes.some((brush) => brush.brushId === brushId))?.groupId;
  const [openId, setOpenId] = useState(groupOf(selectedBrushId));
  const [lastSelected, setLastSelected] = useState(selectedBrushId);
  if (selectedBrushId !== lastSelected) {
    setLastSelected(selectedBrushId);
    setOpenId(groupOf(selectedBrushId) ?? openId);
  }
  const open = groups?.find(({ groupId }) => groupId === openId) ?? groups?.[0];
  const openGroup = ({ groupId, brushes: [first] }: BrushCatalogGroup) => {
    setOpenId(groupId);
    if (first && groupId !== open?.groupId) onSelect(first.brushId);
  };
  const actions = editing && open && (
    <>
      <PanelButton label="更多" onTap={() => editing.onMore(open.groupId)}>
        <MdMoreHoriz />
      </PanelButton>
      <PanelButton label="新建笔刷" onTap={() => editing.onAdd(open.groupId)}>
        <MdAdd />
      </PanelButton>
    </>
  );
  return (
    <FloatingPanel title={title} width={panel.isPinned ? 200 : 394} {...panel} actions={actions}>
      <div className={styles.body} data-narrow={panel.isPinned || undefined}>
        {open && groups && (
          <>
            <nav className={styles.groups} aria-label="笔刷分组">
              {groups.map((group) => (
                <button key={group.groupId} aria-pressed={group === open} onClick={() => openGroup(group)}>
                  {group.title}
                </button>
              ))}
            </nav>
            <Brushes
              key={open.groupId}
              brushes={open.brushes}
              selectedBrushId={selectedBrushId}
              onSelect={onSelect}
              onStrokesMissing={onStrokesMissing}
              onEdit={editing?.onEdit}
            />
          </>
        )}
        {!open && (
          <p className={styles.empty}>
            {groups && '暂无笔刷'}
            {!groups && onRetry && <button onClick={onRetry}>笔刷加载失败，点按重试</button>}
            {!groups && !onRetry && <LoadingSpinner size={22} />}
          </p>
        )}
      </div>
    </FloatingPanel>
  );
}

interface BrushesProps
  extends
    Pick<BrushPanelProps, 'selectedBrushId' | 'onSelect' | 'onStrokesMissing'>,
    Pick<BrushCatalogGroup, 'brushes'> {
  readonly onEdit: ((brushId: string) => void) | undefined;
}

/** In pixels, including the gap. */
const rowHeight = 80;
const visibleRows = 7;
/** Includes a few above and below the visible ones. */
const rowCount = 16;
const scrollEndMs = 180;

/** Renders only the rows near the visible ones, since some users have hundreds of brushes. */
function Brushes({ brushes, selectedBrushId, onSelect, onStrokesMissing, onEdit }: BrushesProps) {
  const list = useRef<HTMLDivElement>(null);
  const selectedIndex = brushes.findIndex(({ brushId }) => brushId === selectedBrushId);
  const [top, setTop] = useState(Math.max(0, selectedIndex - 2));
  const scrollToSelected = useEffectEvent(() => {
    if (!list.current || selectedIndex < 0) return;
    const { scrollTop, clientHeight } = list.current;
    const middle = (selectedIndex + 0.5) * rowHeight;
    const isVisible = middle > scrollTop && middle < scrollTop + clientHeight;
    if (!isVisible) list.current.scrollTo({ top: (selectedIndex - 2) * rowHeight });
  });
  // The selection can also change without a tap: after an import, or when a brush is deleted.
  useLayoutEffect(() => scrollToSelected(), [selectedBrushId]);
  const missing = brushes
    .slice(top, top + visibleRows)
    .flatMap(({ brushId, previewPath }) => (previewPath === null ? brushId : []))
    .join();
  const reportMissing = useEffectEvent(() => onStrokesMissing?.(missing.split(',')));
  useEffect(() => {
    const rest = missing === '' ? undefined : setTimeout(reportMissing, scrollEndMs);
    return () => clearTimeout(rest);
  }, [missing]);
  if (brushes.length === 0) return <p className={styles.empty}>该组暂无笔刷</p>;
  const first = Math.max(0, Math.min(top - 4, brushes.length - rowCount));
  return (
    <div
      className={styles.brushes}
      ref={list}
      onScroll={({ currentTarget }) => setTop(Math.floor(currentTarget.scrollTop / rowHeight))}
    >
      <div style={{ height: brushes.length * rowHeight, paddingTop: first * rowHeight }}>
        {brushes.slice(first, first + rowCount).map((brush) => (
          <BrushRow
            key={brush.brushId}
            {...brush}
            isSelected={brush.brushId === selectedBrushId}
            onSelect={onSelect}
            onEdit={onEdit}
          />
        ))}
      </div>
    </div>
  );
}

interface BrushRowProps extends Pick<BrushesProps, 'onSelect' | 'onEdit'> {
  readonly brushId: string;
  readonly title: string;
  readonly previewPath: string | null;
  readonly isUseColor?: boolean;
  readonly isSelected: boolean;
}

function BrushRow({ brushId, title, previewPath, isUseColor, isSelected, onSelect, onEdit }: BrushRowProps) {
  const hold = useLongPress(onEdit && (() => onEdit(brushId)));
  const tap = () => {
    if (isSelected) return;
    navigator.vibrate?.(4);
    onSelect(brushId);
  };
  return (
    <button
      {...hold}
      className={styles.brush}
      data-colored={isUseColor || undefined}
      aria-pressed={isSelected}
      onClick={tap}
    >
      {previewPath && (
        <AppCachedImage url={previewPath} width={240} height={56} fit="contain" placeholder={null} />
      )}
      <span className={styles.name}>{title}</span>
    </button>
  );
}
