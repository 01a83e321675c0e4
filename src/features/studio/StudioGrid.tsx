import { useCallback, useEffect, useMemo, type ReactNode } from 'react';
import { MdKeyboardArrowDown } from 'react-icons/md';
import type { CanvasDocumentMeta } from '../../canvas/documents/canvasList.ts';
import { showDialog } from '../../ui/dialogs.tsx';
import { useSelected, useValue } from '../../ui/hooks.ts';
import { usePage } from '../../ui/PageStackView.tsx';
import { ScrollArea } from '../../ui/ScrollArea.tsx';
import { clamp } from '../../core/pixels/geometry.ts';
import { adaptiveValue, useLayout, type Layout } from '../../ui/theme.ts';
import {
  changeLayout,
  openCanvasMenu,
  openPortfolioMenu,
  renameCanvas,
  renameStudioPortfolio,
} from './actions.tsx';
import {
  addCanvasToPortfolio,
  createPortfolio,
  emptyLayout,
  parseStudioItemKey,
  removeCanvasFromPortfolio,
  reorderPortfolioMembers,
  reorderRoot,
  studioCanvasItemKey,
  type Portfolio,
  type StudioLayout,
} from './layout.ts';
import { openStudioCanvas } from './openCanvas.ts';
import { gridHeight, SortableGrid } from './SortableGrid.tsx';
import {
  studioCanvasListProvider,
  studioDragProvider,
  studioSelectionProvider,
  studioLayoutProvider,
  safeHaptic,
  type Drop,
} from './state.ts';
import styles from './StudioGrid.module.css';
import { CanvasTile, PortfolioTile } from './StudioTile.tsx';

type Canvases = ReadonlyMap<string, CanvasDocumentMeta>;

function useCanvases(): Canvases {
  const { value } = useValue(studioCanvasListProvider);
  return useMemo(() => new Map(value?.map((canvas) => [canvas.id, canvas])), [value]);
}

const membersOf = ({ memberCanvasIds }: Portfolio, canvases: Canvases) =>
  memberCanvasIds.flatMap((id) => canvases.get(id) ?? []);

/** The items of the top level. Until the layout is loaded, these are all canvases. */
function shownItems(layout: StudioLayout | undefined, canvases: Canvases): readonly string[] {
  if (!layout) return Array.from(canvases.keys(), studioCanvasItemKey);
  return layout.rootItemKeys.filter((key) => {
    const { kind, id } = parseStudioItemKey(key);
    if (kind === 'canvas') return canvases.has(id);
    const portfolio = kind === 'portfolio' && layout.portfolios[id];
    return portfolio && membersOf(portfolio, canvases).length > 0;
  });
}

function aspectOf(canvases: Canvases, key: string): number {
  const canvas = canvases.get(parseStudioItemKey(key).id);
  // The covers of portfolios are square.
  return canvas ? canvas.height / canvas.width : 1;
}

export function StudioGrid() {
  const canvases = useCanvases();
  const { value: layout } = useValue(studioLayoutProvider);
  const isSelecting = useSelected(studioSelectionProvider, (state) => state.isSelectionMode);
  const screen = useLayout();
  // In line with the title of the page.
  const side = adaptiveValue(screen, 16, 24);
  const width = screen.width - 2 * side;
  const items = useMemo(() => shownItems(layout, canvases), [layout, canvases]);
  const portfolios = (layout ?? emptyLayout).portfolios;
  const aspect = useCallback((key: string) => aspectOf(canvases, key), [canvases]);

  const drawTile = useCallback(
    (key: string, isLifted: boolean): ReactNode => {
      const { id } = parseStudioItemKey(key);
      const canvas = canvases.get(id);
      if (canvas) {
        return (
          <CanvasTile
            canvas={canvas}
            isLifted={isLifted}
            onOpen={() => void openStudioCanvas(canvas)}
            onRename={() => void renameCanvas(canvas)}
            onMenu={(anchor) => openCanvasMenu(anchor, canvas)}
          />
        );
      }
      const portfolio = portfolios[id];
      if (!portfolio) return null;
      const open = () => expandPortfolio(id);
      return (
        <PortfolioTile
          portfolio={portfolio}
          members={membersOf(portfolio, canvases)}
          isLifted={isLifted}
          onOpen={open}
          onRename={() => void renameStudioPortfolio(portfolio)}
          onMenu={(anchor) => openPortfolioMenu(anchor, portfolio, open)}
        />
      );
    },
    [canvases, portfolios],
  );

  const drop = async (draggedKey: string, { intent, targetKey, insertIndex = 0 }: Drop) => {
    const dragged = parseStudioItemKey(draggedKey).id;
    const target = parseStudioItemKey(targetKey).id;
    await changeLayout((before) => {
      if (intent === 'createPortfolio') return createPortfolio(before, [target, dragged]);
      if (intent === 'mergeIntoPortfolio') return addCanvasToPortfolio(before, dragged, target);
      return reorderRoot(before, draggedKey, items[insertIndex]);
    });
    safeHaptic(intent === 'reorder' ? 'light' : 'medium');
  };
  return (
    <div className={styles.grid} style={{ paddingInline: side }}>
      <SortableGrid
        items={items}
        width={width}
        columns={columnCount(width)}
        aspectOf={aspect}
        isSortable={layout !== undefined && !isSelecting}
        onDrop={drop}
      >
        {drawTile}
      </SortableGrid>
    </div>
  );
}

function columnCount(width: number): number {
  const columns = Math.floor((width + 8) / 188);
  return clamp(columns, width < 552 ? 2 : 1, width < 552 ? 3 : 10);
}

function expandPortfolio(portfolioId: string): void {
  safeHaptic('selection');
  void showDialog(<ExpandedPortfolio portfolioId={portfolioId} />, {
    barrier: '#00000073',
    blursBelow: true,
    motion: { kind: 'pop', in: 300, out: 300 },
  });
}

const panelSpace = 16;

function panelSize({ width, height }: Layout) {
  return { width: clamp(0.88 * width, 280, 720), height: clamp(0.78 * height, 320, 900) };
}

function ExpandedPortfolio({ portfolioId }: { readonly portfolioId: string }) {
  const page = usePage();
  const canvases = useCanvases();
  const portfolio = useSelected(studioLayoutProvider, ({ value }) => value?.portfolios[portfolioId]);
  const isSelecting = useSelected(studioSelectionProvider, (state) => state.isSelectionMode);
  const isTakingOut = useSelected(studioDragProvider, ({ drop }) => drop?.intent === 'takeOut');
  const members = useMemo(() => (portfolio ? membersOf(portfolio, canvases) : []), [portfolio, canvases]);
  const isGone = members.length === 0;
  useEffect(() => {
    if (isGone) page.close();
  }, [isGone, page]);

  const drawTile = useCallback(
    (key: string, isLifted: boolean): ReactNode => {
      const canvas = canvases.get(parseStudioItemKey(key).id);
      if (!canvas) return null;
      const open = () => {
        void openStudioCanvas(canvas);
        page.close();
      };
      return (
        <CanvasTile
          canvas={canvas}
          isLifted={isLifted}
          onOpen={open}
          onMenu={(anchor) => openCanvasMenu(anchor, canvas, portfolioId)}
        />
      );
    },
    [canvases, page, portfolioId],
  );
  const drop = async (draggedKey: string, { intent, insertIndex = 0 }: Drop) => {
    const { id } = parseStudioItemKey(draggedKey);
    await changeLayout((layout) =>
      intent === 'takeOut'
        ? removeCanvasFromPortfolio(layout, id, portfolioId)
        : reorderPortfolioMembers(layout, portfolioId, id, members[insertIndex]?.id),
    );
    safeHaptic(intent === 'takeOut' ? 'medium' : 'light');
    if (intent === 'takeOut') page.close();
  };

  const size = panelSize(useLayout());
  const width = size.width - 2 * panelSpace;
  const tiles = {
    items: useMemo(() => members.map(({ id }) => studioCanvasItemKey(id)), [members]),
    width,
    columns: clamp(Math.floor((width + 8) / 148), 2, 5),
    aspectOf: useCallback((key: string) => aspectOf(canvases, key), [canvases]),
  };
  return (
    <section className={styles.panel} style={{ width: size.width, maxHeight: size.height }}>
      <header className={styles.header} onClick={() => page.close()}>
        <h2>{portfolio?.name}</h2>
        <button>
          <MdKeyboardArrowDown />
          收起
        </button>
      </header>
      <div style={{ height: gridHeight(tiles) + panelSpace }}>
        <ScrollArea>
          <div className={styles.members}>
            <SortableGrid {...tiles} isSortable={!isSelecting} onDrop={drop}>
              {drawTile}
            </SortableGrid>
          </div>
        </ScrollArea>
      </div>
      <p className={styles.hint} data-shown={isTakingOut || undefined} aria-hidden={!isTakingOut}>
        松手移出作品集
      </p>
    </section>
  );
}
