import type { Argb } from '../../core/format.ts';
import { SpUtil } from '../../core/storage.ts';

const lastKey = 'new_canvas.lastSelectedBrushColor.v1';
const recentKey = 'new_canvas_recent_brush_colors_v1';
const mostRecent = 18;
const ink = 0xff121212;
const firstColors: readonly Argb[] = [ink, 0xffffffff, 0xffe53935, 0xff4caf50, 0xff2196f3, 0xffffc107];

/** The colours that the person paints with, on all canvases. */
export const brushColors = {
  /** The last one. */
  get current(): Argb {
    return readColor(SpUtil.getString(lastKey)) ?? ink;
  },

  set current(color: Argb) {
    SpUtil.set(lastKey, String(color >>> 0));
  },

  /** The newest first. */
  get recent(): readonly Argb[] {
    const colors = SpUtil.getString(recentKey)
      .split(',')
      .map(readColor)
      .filter((color) => color !== undefined);
    return colors.length > 0 ? colors : firstColors;
  },

  addRecent(color: Argb): void {
    const others = brushColors.recent.filter((known) => known !== color >>> 0);
    SpUtil.set(recentKey, [color >>> 0, ...others].slice(0, mostRecent).join(','));
  },
};

function readColor(text: string): Argb | undefined {
  return /^\d{1,10}$/.test(text) ? Number(text) >>> 0 : undefined;
}
