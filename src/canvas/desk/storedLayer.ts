import type { DrawingPageRequests } from '../../core/host/drawingPage.ts';
import type { DrawingEngine } from '../../core/drawing/engine.ts';
import { Problem } from '../../core/problem.ts';

/**
 * Lays a picture over the drawing, on a layer of its own, and has the app store it for what it is. The layer is there
 * and stored, or neither. Answers the id that it is stored with.
 */
export async function addStoredLayer(
  { tools: { layers } }: DrawingEngine,
  path: string,
  name: string,
  store: (sdkLayerId: number) => ReturnType<DrawingPageRequests['commitInsertedImageLayer']>,
): Promise<string> {
  const layerId = await layers.createLayerWithImage(path, undefined, name);
  try {
    const stored = await store(layerId);
    if (!stored.ok) throw new Problem(stored.error);
    return stored.hiveId;
  } catch (error) {
    await layers.deleteLayers([layerId]).catch(() => undefined);
    throw error;
  }
}
