import { HostError } from '../../core/host/channel.ts';
import { wait } from '../../core/wait.ts';
import type { CachedLayer } from '../../core/host/engine/legacy.ts';
import { LegacySdkChannel as sdk } from '../../engine/legacy.ts';
import type { LayerFile } from '../../core/drawing/engine.ts';

/** How long the engine may take to connect the document to the view. */
const bindTimeoutMs = 30_000;

export async function waitUntilBound(): Promise<void> {
  const end = performance.now() + bindTimeoutMs;
  while (!(await sdk.getCanvasSurfaceDiagnostics()).renderTargetReady) {
    if (performance.now() > end) throw new DOMException('画布视图未能接入引擎', 'TimeoutError');
    await wait(100);
  }
}

/** Makes drawing possible again after the view was recreated, such as when the app returns to the foreground. */
export async function prepareAgain(): Promise<void> {
  await waitUntilBound();
  try {
    await sdk.prepareForDrawing();
  } catch {
    await sdk.forceRebindRenderTargetIfNeeded();
    await waitUntilBound();
    await sdk.prepareForDrawing();
  }
}

/** If the document has lost its connection to the view, reconnects it and retries once. */
export async function createLayers(files: readonly LayerFile[]): Promise<readonly number[] | undefined> {
  const layers = files.map(storedLayer);
  try {
    return await sdk.createCachedLayers(layers);
  } catch (error) {
    const isUnbound = error instanceof HostError && /^(render|prepare)_not_ready$/i.test(error.code);
    if (!isUnbound) throw error;
    await sdk.forceRebindRenderTargetIfNeeded();
    await wait(80);
    return sdk.createCachedLayers(layers);
  }
}

function storedLayer({ path, opacity = 1, blend = 0, ...layer }: LayerFile): CachedLayer {
  return {
    name: layer.name,
    offsetX: layer.offsetX,
    offsetY: layer.offsetY,
    alpha: opacity,
    blendMode: blend,
    ...(path && { imgPath: path }),
    isHidden: layer.isHidden ?? false,
    isLocked: layer.isLocked ?? false,
    isAlphaLocked: layer.isAlphaLocked ?? false,
    isClipmask: layer.isClipped ?? false,
  };
}
