import type { DrawingPageRequests } from '../../core/host/drawingPage.ts';
import type { DrawingEngine } from '../../core/drawing/engine.ts';
import { Problem } from '../../core/problem.ts';

/**
 * Adds a picture as a new top layer, and stores it at once. If that fails, the layer is removed again. Resolves to the
 * stored layer's id.
 */
export async function addStoredLayer(
  { tools: { layers } }: DrawingEngine,
  path: string,
  name: string,
  store: (sdkLayerId: number) => ReturnType<DrawingPageRequests['commitInsertedImageLayer']>,
  isAiGenerated = false,
): Promise<string> {
  const layerId = await layers.createLayerWithImage(path, undefined, name, isAiGenerated);
  try {
    const stored = await store(layerId);
    if (!stored.ok) throw new Problem(stored.error);
    return stored.hiveId;
  } catch (error) {
    await layers.deleteLayers([layerId]).catch(() => undefined);
    throw error;
  }
}
