import type { BrushPayload, DrawMode } from '../../core/drawingPage.ts';
import { engineSettings, type Brush } from './brush.ts';

/** The brush as the engine takes it, with head and texture as files or by name. */
export async function prepareBrush(brush: Brush, drawMode: DrawMode): Promise<BrushPayload> {
  return { drawMode, resetImage: true, isEnded: true, properties: engineSettings(brush) };
}
