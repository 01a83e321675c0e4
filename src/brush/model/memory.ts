import { asJsonMap } from '../../core/json.ts';
import { preferences } from '../../core/storage.ts';
import type { BrushOrEraser } from './tool.ts';

/** The two drawing pages: the host's and the app's own. */
export type DrawingPageKind = 'host' | 'own';

/** Each page remembers its own last brush and colour. */
const keysOf = {
  host: {
    brush: 'new_canvas.lastSelectedBrushId.v1',
    eraser: 'new_canvas.lastSelectedEraserBrushId.v1',
    color: 'new_canvas.lastSelectedBrushColor.v1',
    recentColors: 'new_canvas_recent_brush_colors_v1',
    firstColor: 0xff121212,
  },
  own: {
    brush: 'canvas.lastSelectedBrushProps.v1',
    eraser: 'canvas.lastSelectedEraserBrushProps.v1',
    color: 'zenva_last_brush_color_v1',
    recentColors: 'zenva_recent_brush_colors_v1',
    firstColor: 0xffff0000,
  },
} as const;

/** Remembers the last brushes for the open drawing page. Only one can be open at a time. */
export const drawingMemory = {
  pageKind: 'host' as DrawingPageKind,

  get keys() {
    return keysOf[this.pageKind];
  },

  /** Returns only the id: size and opacity are in the library. */
  lastBrush(tool: BrushOrEraser): string {
    const text = preferences.getString(this.keys[tool]);
    if (this.pageKind === 'host') return text;
    try {
      const brushId = asJsonMap(JSON.parse(text))?.brushId;
      return typeof brushId === 'string' ? brushId : '';
    } catch {
      return '';
    }
  },

  /** `other` selects another page than the open one. */
  rememberBrush(tool: BrushOrEraser, brushId: string, other?: DrawingPageKind): void {
    const pageKind = other ?? this.pageKind;
    preferences.set(keysOf[pageKind][tool], pageKind === 'host' ? brushId : JSON.stringify({ brushId }));
  },
};
