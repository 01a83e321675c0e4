import type { DrawMode } from '../../core/host/drawingPage/brushes.ts';

/** What a brush is used as. Each goes on with its last one, and keeps a size and an opacity for it. */
export type BrushTool = 'brush' | 'eraser';

/** The same as requests and the engine call it. */
export const drawModes = { brush: 1, eraser: 2 } as const satisfies Readonly<Record<BrushTool, DrawMode>>;

export const toolOf = (drawMode: DrawMode): BrushTool => (drawMode === drawModes.eraser ? 'eraser' : 'brush');
