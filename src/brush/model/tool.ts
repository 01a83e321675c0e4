import type { DrawMode } from '../../core/host/drawingPage/brushes.ts';

/** Each tool remembers its last brush, and its own size and opacity for each brush. */
export type BrushOrEraser = 'brush' | 'eraser';

/** The tools' codes in requests and for the engine. */
export const drawModes = { brush: 1, eraser: 2 } as const satisfies Readonly<Record<BrushOrEraser, DrawMode>>;

export const toolOf = (drawMode: DrawMode): BrushOrEraser =>
  drawMode === drawModes.eraser ? 'eraser' : 'brush';
