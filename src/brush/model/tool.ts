import type { DrawMode } from '../../core/host/drawingPage/brushes.ts';

/** Each tool remembers its last brush, and its own size and opacity for each brush. */
export type BrushTool = 'brush' | 'eraser';

/** The tools' codes in requests and for the engine. */
export const drawModes = { brush: 1, eraser: 2 } as const satisfies Readonly<Record<BrushTool, DrawMode>>;

export const toolOf = (drawMode: DrawMode): BrushTool => (drawMode === drawModes.eraser ? 'eraser' : 'brush');
