import { Fragment, useEffect, useRef, useState, type ReactNode } from 'react';
import {
  MdBlurOn,
  MdLockOpen,
  MdLockOutline,
  MdSubdirectoryArrowLeft,
  MdVisibility,
  MdVisibilityOff,
} from 'react-icons/md';
import { formatCssColor } from '../../core/format.ts';
import { isForInputMethod } from '../../ui/keys.ts';
import { useIsKeyboardOpen } from '../../ui/theme.ts';
import styles from './LayerList.module.css';
import type { LayerActions, PanelBackground, PanelLayer } from './LayerPanel.tsx';
import { layerBlendModes } from './layerRecord.ts';
import { useRowDrag } from './rowDrag.ts';
import { useSorting } from './sorting.ts';

/** Width of what appears behind a row that is pulled aside. */
const actionsWidth = 184;
/** Pulled further than this part of it, the row stays open. */
const openPart = 0.35;

interface LayerListProps {
  readonly layers: readonly PanelLayer[];
  readonly selectedId: string | undefined;
  readonly background: PanelBackground;
  readonly thumbnail: (layer: PanelLayer) => ReactNode;
  readonly actions: LayerActions;
  readonly renamedId: string | undefined;
  readonly onRenamed: () => void;
  /** With the place of the row, in pixels from the top of the panel. */
  readonly onTap: (id: string, top: number) => void;
  readonly onDrag: () => void;
  readonly onBackground: () => void;
  /** Stands below the selected row. */
  readonly menu: ReactNode;
}

export function LayerList(props: LayerListProps) {
  const { layers, selectedId, background, thumbnail, actions, renamedId, menu } = props;
  const list = useRef<HTMLDivElement>(null);
  useEffect(() => {
    list.current!.querySelector('[aria-pressed="true"]')?.scrollIntoView({ block: 'nearest' });
  }, []);
  const sorting = useSorting(list, layers, (from, to) => {
    const rest = layers.toSpliced(from, 1);
    actions.move(layers[from]!.id, rest[to]?.id);
  });
  return (
    <div className={styles.lists}>
      <div ref={list} className={styles.list} data-sorting={sorting.isSorting || undefined}>
        {layers.map((layer, index) => {
          const isSelected = layer.id === selectedId;
          return (
            <Fragment key={layer.id}>
              <SlidingRow
                shift={sorting.shiftOf(index)}
                isDragged={sorting.heldIndex === index}
                onDrag={(distance, y) => {
                  props.onDrag();
                  sorting.drag(index, distance, y);
                }}
                onDrop={() => sorting.drop()}
                onCopy={() => actions.copy(layer.id)}
                onRemove={() => actions.remove(layer.id)}
              >
                <Row
                  {...layer}
                  detail={<Detail {...layer} />}
                  thumbnail={thumbnail(layer)}
                  isSelected={isSelected}
                  onToggleHidden={() => actions.change(layer.id, { isHidden: !layer.isHidden })}
                  onToggleLocked={() => actions.change(layer.id, { isLocked: !layer.isLocked })}
                  onTap={(row) =>
                    props.onTap(layer.id, row.getBoundingClientRect().top - panelTop(list.current!))
                  }
                  onRename={
                    renamedId === layer.id
                      ? (name) => {
                          if (name) actions.change(layer.id, { name });
                          props.onRenamed();
                        }
                      : undefined
                  }
                />
              </SlidingRow>
              {isSelected && menu}
            </Fragment>
          );
        })}
      </div>
      <Row
        name="背景颜色"
        isHidden={background.isHidden}
        isLocked
        thumbnail={<i style={{ background: formatCssColor(background.color) }} />}
        onToggleHidden={() => actions.changeBackground({ isHidden: !background.isHidden })}
        onTap={props.onBackground}
      />
    </div>
  );
}

const panelTop = (list: Element) => list.closest('section')!.getBoundingClientRect().top;

interface SlidingRowProps {
  /** Up or down, in pixels. */
  readonly shift: number;
  readonly isDragged: boolean;
  /** How far the pointer has moved, and where it is. */
  readonly onDrag: (distance: number, y: number) => void;
  readonly onDrop: () => void;
  readonly onCopy: () => void;
  readonly onRemove: () => void;
  readonly children: ReactNode;
}

/** A row that is pulled aside to show what lies behind it, and moved up and down once it was held for a moment. */
function SlidingRow({ shift, isDragged, onDrag, onDrop, onCopy, onRemove, children }: SlidingRowProps) {
  const slot = useRef<HTMLDivElement>(null);
  const content = useRef<HTMLDivElement>(null);
  /** How far the row is pulled aside, and how far it was before the finger came. */
  const [reveal, setReveal] = useState({ now: 0, before: 0 });
  const offset = Math.min(actionsWidth, Math.max(0, reveal.now));
  const settle = (place: number) => setReveal({ now: place, before: place });
  useRowDrag(content, {
    onMove(way, distance, y) {
      if (way === 'aside') setReveal({ ...reveal, now: reveal.before - distance });
      else onDrag(distance, y);
    },
    onEnd(way) {
      if (way === 'aside') settle(offset > openPart * actionsWidth ? actionsWidth : 0);
      else onDrop();
    },
    onTap() {
      if (offset > 0) settle(0);
      return offset > 0;
    },
  });
  const isOpen = offset > 0;
  useEffect(() => {
    if (!isOpen) return undefined;
    const closeFromElsewhere = ({ target }: Event) => {
      if (!slot.current!.contains(target as Node)) setReveal({ now: 0, before: 0 });
    };
    addEventListener('pointerdown', closeFromElsewhere, { capture: true });
    return () => removeEventListener('pointerdown', closeFromElsewhere, { capture: true });
  }, [isOpen]);
  const close = (act: () => void) => () => {
    settle(0);
    act();
  };
  return (
    <div
      ref={slot}
      className={styles.slot}
      data-dragged={isDragged || undefined}
      style={{ translate: shift === 0 ? undefined : `0 ${shift}px` }}
    >
      <div className={styles.actions} inert={offset === 0} style={{ opacity: offset / actionsWidth }}>
        <button onClick={close(onCopy)}>复制</button>
        <button onClick={close(onRemove)}>删除</button>
      </div>
      <div
        ref={content}
        className={styles.sliding}
        data-drags=""
        data-pulled={reveal.now !== reveal.before || undefined}
        style={{ translate: `${-offset}px` }}
      >
        {children}
      </div>
    </div>
  );
}

interface RowProps {
  readonly name: string;
  readonly isHidden: boolean;
  readonly isLocked: boolean;
  readonly detail?: ReactNode;
  readonly thumbnail: ReactNode;
  readonly isSelected?: boolean;
  readonly onToggleHidden: () => void;
  /** Missing where the lock can't be opened. */
  readonly onToggleLocked?: () => void;
  readonly onTap: (row: Element) => void;
  /** Set while the name is being changed; without a new one it stays. */
  readonly onRename?: ((name: string | undefined) => void) | undefined;
}

function Row({ name, isHidden, isLocked, detail, thumbnail, isSelected, onRename, ...on }: RowProps) {
  return (
    <div className={styles.row} data-selected={isSelected || undefined}>
      <button
        className={styles.icon}
        aria-label={`${isHidden ? '显示' : '隐藏'}${name}`}
        onClick={on.onToggleHidden}
      >
        {isHidden ? <MdVisibilityOff opacity={0.5} /> : <MdVisibility />}
      </button>
      {onRename ? (
        <div className={styles.main}>
          <span className={styles.thumbnail}>{thumbnail}</span>
          <NameField name={name} onRename={onRename} />
        </div>
      ) : (
        <button
          className={styles.main}
          aria-label={name}
          aria-pressed={isSelected}
          onClick={({ currentTarget }) => on.onTap(currentTarget.parentElement!)}
        >
          <span className={styles.thumbnail}>{thumbnail}</span>
          <span className={styles.texts}>
            <span>{name}</span>
            {detail}
          </span>
        </button>
      )}
      <button
        className={styles.icon}
        aria-label={`${isLocked ? '解锁' : '锁定'}${name}`}
        disabled={!on.onToggleLocked}
        onClick={on.onToggleLocked}
      >
        {isLocked ? <MdLockOutline /> : <MdLockOpen opacity={0.5} />}
      </button>
    </div>
  );
}

/** What is unusual about a layer. */
function Detail({ isClipped, isAlphaLocked, blend, opacity }: PanelLayer) {
  const parts = [
    ...(blend === 0 ? [] : [layerBlendModes.find(({ code }) => code === blend)?.name]),
    ...(opacity === 1 ? [] : [`${Math.round(opacity * 100)}%`]),
  ];
  if (!isClipped && !isAlphaLocked && parts.length === 0) return null;
  return (
    <span className={styles.detail}>
      {isClipped && <MdSubdirectoryArrowLeft title="剪贴蒙版" />}
      {isAlphaLocked && <MdBlurOn title="锁定透明" />}
      {parts.join(' · ')}
    </span>
  );
}

interface NameFieldProps {
  readonly name: string;
  readonly onRename: (name: string | undefined) => void;
}

/** The name counts when the person is done with it, also by the keyboard's own button; a tap elsewhere takes it back. */
function NameField({ name, onRename }: NameFieldProps) {
  const [text, setText] = useState(name);
  const field = useRef<HTMLInputElement>(null);
  const isTyping = useIsKeyboardOpen();
  useEffect(() => {
    // The keyboard has taken the lower half of the list.
    if (isTyping) field.current!.scrollIntoView({ block: 'nearest' });
  }, [isTyping]);
  const isTappedAway = useRef(false);
  const isOver = useRef(false);
  const end = (isKept: boolean) => {
    if (!isOver.current) onRename(isKept ? text.trim() : undefined);
    isOver.current = true;
  };
  useEffect(() => {
    const notice = () => (isTappedAway.current = true);
    addEventListener('pointerdown', notice, { capture: true });
    return () => removeEventListener('pointerdown', notice, { capture: true });
  }, []);
  return (
    <input
      ref={field}
      className={styles.name}
      aria-label="图层名称"
      autoFocus
      enterKeyHint="done"
      maxLength={40}
      value={text}
      onFocus={({ target }) => target.select()}
      onChange={({ target }) => setText(target.value)}
      onPointerDown={() => (isTappedAway.current = false)}
      onBlur={() => end(!isTappedAway.current)}
      onKeyDown={(event) => {
        if (isForInputMethod(event) || (event.key !== 'Enter' && event.key !== 'Escape')) return;
        event.stopPropagation();
        end(event.key === 'Enter');
      }}
    />
  );
}
