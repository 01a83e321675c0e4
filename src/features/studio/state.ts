import { currentUserIdProvider } from '../../account/session/authController.ts';
import { canvasChanged, CanvasStorage, type CanvasDocumentMeta } from '../../canvas/documents/canvasList.ts';
import { AppEventBus } from '../../core/events.ts';
import { AppLogger } from '../../core/log.ts';
import { isEqual } from '../../core/isEqual.ts';
import {
  AsyncController,
  asyncProvider,
  container,
  Controller,
  controllerProvider,
} from '../../core/state.ts';
import { showOverlayToast } from '../../ui/notices.tsx';
import {
  CompositionLayoutStorage,
  emptyLayout,
  promoteCanvasInLayout,
  pruneOrphans,
  type CompositionLayout,
} from './layout.ts';

export const compositionCanvasListProvider = asyncProvider<readonly CanvasDocumentMeta[]>(
  'compositionCanvasListProvider',
  async (ref) => {
    ref.watch(currentUserIdProvider);
    return CanvasStorage.currentUserId === undefined ? [] : CanvasStorage.getCanvasListAsync();
  },
);

/** Tells other tabs that the canvases or their layout have changed. */
const otherTabs = new BroadcastChannel('zenvo.canvases');

const canvasIds = async () => (await CanvasStorage.getCanvasListAsync()).map(({ id }) => id);

class CompositionStudioLayoutNotifier extends AsyncController<CompositionLayout> {
  protected override async load(): Promise<CompositionLayout> {
    this.ref.watch(currentUserIdProvider);
    if (CanvasStorage.currentUserId === undefined) return emptyLayout;
    return CompositionLayoutStorage.loadLayout(await canvasIds());
  }

  /**
   * Changes the layout in all tabs. If that fails, tells the user and reloads the layout, since another tab may have
   * changed it.
   */
  async change(edit: (layout: CompositionLayout) => CompositionLayout): Promise<void> {
    const { ref } = this;
    try {
      const layout = await CompositionLayoutStorage.change(edit);
      if (ref.isCurrent) this.setValue(layout);
      otherTabs.postMessage('changed');
    } catch (error) {
      AppLogger.error('[作品库][CompositionStudioLayoutNotifier.change] 排列未能保存', error);
      showOverlayToast('没能移动，请重试');
      container.invalidate(compositionStudioLayoutProvider);
    }
  }
}

export const compositionStudioLayoutProvider = controllerProvider(
  'compositionStudioLayoutProvider',
  () => new CompositionStudioLayoutNotifier(),
);

/** Keeps the layout in sync with the canvases and with other tabs, even while the studio isn't open. */
export function syncStudioLayout(): void {
  AppEventBus.listen(canvasChanged, ({ canvasId, change }) => {
    const refreshed =
      change === 'deleted'
        ? refreshStudio(forgetDeletedCanvases)
        : change === 'edited'
          ? refreshStudio()
          : refreshStudioAfterCanvasActivity(canvasId);
    void refreshed.then(() => otherTabs.postMessage('changed'));
  });
  otherTabs.addEventListener('message', () => void refreshStudio());
}

/** Moves the canvas to the front. */
export function refreshStudioAfterCanvasActivity(canvasId: string): Promise<void> {
  return refreshStudio(async () => {
    await CompositionLayoutStorage.change((layout) => promoteCanvasInLayout(layout, canvasId));
  });
}

async function forgetDeletedCanvases(): Promise<void> {
  const left = new Set(await canvasIds());
  await CompositionLayoutStorage.change((layout) => pruneOrphans(layout, left));
}

async function refreshStudio(arrange?: () => Promise<void>): Promise<void> {
  try {
    await arrange?.();
  } catch (error) {
    AppLogger.error('[作品库][refreshStudio] 排列未能更新', error);
  }
  container.invalidate(compositionCanvasListProvider);
  container.invalidate(compositionStudioLayoutProvider);
}

interface CompositionSelectionState {
  readonly isSelectionMode: boolean;
  readonly selectedCanvasIds: ReadonlySet<string>;
}

const nothingSelected: CompositionSelectionState = { isSelectionMode: false, selectedCanvasIds: new Set() };

class CompositionSelection extends Controller<CompositionSelectionState> {
  override build(): CompositionSelectionState {
    this.ref.watch(currentUserIdProvider);
    return nothingSelected;
  }

  /** Leaving selection mode clears the selection. */
  toggleSelectionMode(): void {
    const { isSelectionMode } = this.state;
    this.state = isSelectionMode ? nothingSelected : { ...this.state, isSelectionMode: true };
  }

  /** Selects all of them, or deselects them if all are selected. */
  toggleSelected(canvasIds: readonly string[]): void {
    const selected = new Set(this.state.selectedCanvasIds);
    const areSelected = canvasIds.every((id) => selected.has(id));
    for (const id of canvasIds) {
      if (areSelected) selected.delete(id);
      else selected.add(id);
    }
    this.state = { ...this.state, selectedCanvasIds: selected };
  }

  clearCompositionSelection(): void {
    this.state = nothingSelected;
  }
}

export const compositionSelectionProvider = controllerProvider(
  'compositionSelectionProvider',
  () => new CompositionSelection(),
  { lifetime: 'watched' },
);

/** The result if the dragged item were dropped now. */
export interface Drop {
  readonly intent: 'reorder' | 'mergeIntoPortfolio' | 'createPortfolio' | 'takeOut';
  /** The item below the dragged one, or empty. */
  readonly targetKey: string;
  /** The new index among the visible items. */
  readonly insertIndex: number | undefined;
}

export interface CompositionDragSession {
  readonly itemKey: string | undefined;
  readonly drop: Drop | undefined;
}

const noDrag: CompositionDragSession = { itemKey: undefined, drop: undefined };

const minHapticIntervalMs = 55;

class CompositionDragSessionNotifier extends Controller<CompositionDragSession> {
  #lastHaptic = -Infinity;

  override build(): CompositionDragSession {
    return noDrag;
  }

  beginDrag(itemKey: string): void {
    this.state = { itemKey, drop: undefined };
    safeHaptic('medium');
  }

  updateHover(drop: Drop | undefined): void {
    if (isEqual(drop, this.state.drop)) return;
    this.state = { ...this.state, drop };
    const now = performance.now();
    if (!drop || now - this.#lastHaptic < minHapticIntervalMs) return;
    this.#lastHaptic = now;
    safeHaptic('selection');
  }

  endDrag(): void {
    this.state = noDrag;
  }
}

export const compositionDragSessionProvider = controllerProvider(
  'compositionDragSessionProvider',
  () => new CompositionDragSessionNotifier(),
);

const vibrationMs = { selection: 4, light: 8, medium: 16 };

/** Vibrates briefly if the device supports it. */
export function safeHaptic(kind: keyof typeof vibrationMs): void {
  navigator.vibrate?.(vibrationMs[kind]);
}
