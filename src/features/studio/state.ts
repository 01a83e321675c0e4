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
  StudioLayoutStorage,
  emptyLayout,
  promoteCanvasInLayout,
  pruneOrphans,
  type StudioLayout,
} from './layout.ts';

export const studioCanvasListProvider = asyncProvider<readonly CanvasDocumentMeta[]>(
  'studioCanvasListProvider',
  async (ref) => {
    ref.watch(currentUserIdProvider);
    return CanvasStorage.currentUserId === undefined ? [] : CanvasStorage.getCanvasListAsync();
  },
);

/** Tells other tabs that the canvases or their layout have changed. */
const otherTabs = new BroadcastChannel('zenvo.canvases');

const canvasIds = async () => (await CanvasStorage.getCanvasListAsync()).map(({ id }) => id);

class StudioLayoutController extends AsyncController<StudioLayout> {
  protected override async load(): Promise<StudioLayout> {
    this.ref.watch(currentUserIdProvider);
    if (CanvasStorage.currentUserId === undefined) return emptyLayout;
    return StudioLayoutStorage.loadLayout(await canvasIds());
  }

  /**
   * Changes the layout in all tabs. If that fails, tells the user and reloads the layout, since another tab may have
   * changed it.
   */
  async change(edit: (layout: StudioLayout) => StudioLayout): Promise<void> {
    const { ref } = this;
    try {
      const layout = await StudioLayoutStorage.change(edit);
      if (ref.isCurrent) this.setValue(layout);
      otherTabs.postMessage('changed');
    } catch (error) {
      AppLogger.error('[作品库][CompositionStudioLayoutNotifier.change] 排列未能保存', error);
      showOverlayToast('没能移动，请重试');
      container.invalidate(studioLayoutProvider);
    }
  }
}

export const studioLayoutProvider = controllerProvider(
  'studioLayoutProvider',
  () => new StudioLayoutController(),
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
    await StudioLayoutStorage.change((layout) => promoteCanvasInLayout(layout, canvasId));
  });
}

async function forgetDeletedCanvases(): Promise<void> {
  const left = new Set(await canvasIds());
  await StudioLayoutStorage.change((layout) => pruneOrphans(layout, left));
}

async function refreshStudio(arrange?: () => Promise<void>): Promise<void> {
  try {
    await arrange?.();
  } catch (error) {
    AppLogger.error('[作品库][refreshStudio] 排列未能更新', error);
  }
  container.invalidate(studioCanvasListProvider);
  container.invalidate(studioLayoutProvider);
}

interface StudioSelectionState {
  readonly isSelectionMode: boolean;
  readonly selectedCanvasIds: ReadonlySet<string>;
}

const nothingSelected: StudioSelectionState = { isSelectionMode: false, selectedCanvasIds: new Set() };

class StudioSelectionController extends Controller<StudioSelectionState> {
  override build(): StudioSelectionState {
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

  clear(): void {
    this.state = nothingSelected;
  }
}

export const studioSelectionProvider = controllerProvider(
  'studioSelectionProvider',
  () => new StudioSelectionController(),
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

export interface StudioDrag {
  readonly itemKey: string | undefined;
  readonly drop: Drop | undefined;
}

const noDrag: StudioDrag = { itemKey: undefined, drop: undefined };

const minHapticIntervalMs = 55;

class StudioDragController extends Controller<StudioDrag> {
  #lastHaptic = -Infinity;

  override build(): StudioDrag {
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

export const studioDragProvider = controllerProvider('studioDragProvider', () => new StudioDragController());

const vibrationMs = { selection: 4, light: 8, medium: 16 };

/** Vibrates briefly if the device supports it. */
export function safeHaptic(kind: keyof typeof vibrationMs): void {
  navigator.vibrate?.(vibrationMs[kind]);
}
