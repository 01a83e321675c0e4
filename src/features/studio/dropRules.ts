import type { Point } from '../../core/pixels/geometry.ts';
import { parseStudioItemKey } from './layout.ts';
import type { Drop } from './state.ts';

interface Tile {
  readonly key: string;
  readonly index: number;
  readonly box: DOMRectReadOnly;
}

/** The part of a tile's width and height, on each side, where a drop inserts beside the tile instead of joining it. */
const edge = 0.2;

/** A drop outside the grid counts up to this distance, in pixels. */
const reach = 40;

/**
 * Finds out what a drop would do. `middle` is the centre of the dragged tile. Returns `undefined` if nothing would
 * change.
 */
export function findDrop(area: Element, draggedKey: string, middle: Point): Drop | undefined {
  // An open portfolio is a dialog. Its canvases leave it when dropped outside, and can't join each other.
  const dialog = area.closest('[role="dialog"]');
  if (dialog && distance(dialog.getBoundingClientRect(), middle) > 0) {
    return { intent: 'takeOut', targetKey: '', insertIndex: undefined };
  }
  if (distance(area.getBoundingClientRect(), middle) > reach) return undefined;
  const tiles = Array.from(area.querySelectorAll<HTMLElement>('[data-key]'), (tile): Tile => ({
    key: tile.dataset.key!,
    index: Number(tile.dataset.index),
    box: tile.getBoundingClientRect(),
  }));
  const last = tiles.at(-1);
  const isAfterLast = last && middle.x > last.box.right && middle.y > last.box.top;
  const nearest = isAfterLast
    ? last
    : tiles.toSorted((a, b) => distance(a.box, middle) - distance(b.box, middle))[0];
  if (!nearest || nearest.key === draggedKey) return undefined;
  return dropOn(nearest, draggedKey, middle, dialog ? false : undefined);
}

function distance({ left, right, top, bottom }: DOMRectReadOnly, { x, y }: Point): number {
  return Math.hypot(Math.max(left - x, 0, x - right), Math.max(top - y, 0, y - bottom));
}

/** Only canvases can join other tiles, and only if dropped in the middle. */
function dropOn(
  { key, index, box }: Tile,
  draggedKey: string,
  middle: Point,
  canJoin = parseStudioItemKey(draggedKey).kind === 'canvas',
): Drop {
  const [x, y] = [(middle.x - box.x) / box.width, (middle.y - box.y) / box.height];
  if (canJoin && Math.min(x, y) >= edge && Math.max(x, y) <= 1 - edge) {
    const isOnCanvas = parseStudioItemKey(key).kind === 'canvas';
    const intent = isOnCanvas ? 'createPortfolio' : 'mergeIntoPortfolio';
    return { intent, targetKey: key, insertIndex: undefined };
  }
  return { intent: 'reorder', targetKey: key, insertIndex: x < 0.5 ? index : index + 1 };
}
