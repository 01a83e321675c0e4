import type { Argb } from '../../core/color.ts';
import { preferences } from '../../core/storage.ts';
import { drawingMemory } from './memory.ts';

const maxRecent = 18;
const firstColors: readonly Argb[] = [0xff121212, 0xffffffff, 0xffe53935, 0xff4caf50, 0xff2196f3, 0xffffc107];

/** The selected and the recent colours, shared by all canvases. */
export const brushColors = {
  get current(): Argb {
    return readColor(preferences.getString(drawingMemory.keys.color)) ?? drawingMemory.keys.firstColor;
  },

  set current(color: Argb) {
    preferences.set(drawingMemory.keys.color, String(color >>> 0));
  },

  /** Newest first. */
  get recent(): readonly Argb[] {
    const colors = preferences
      .getString(drawingMemory.keys.recentColors)
      .split(',')
      .map(readColor)
      .filter((color) => color !== undefined);
    return colors.length > 0 ? colors : firstColors;
  },

  addRecent(color: Argb): void {
    const others = brushColors.recent.filter((known) => known !== color >>> 0);
    preferences.set(drawingMemory.keys.recentColors, [color >>> 0, ...others].slice(0, maxRecent).join(','));
  },
};

function readColor(text: string): Argb | undefined {
  return /^\d{1,10}$/.test(text) ? Number(text) >>> 0 : undefined;
}
