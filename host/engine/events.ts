import type { EngineEvent } from '../../src/core/drawing/engine.ts';
import { plainLook, type Layer, type Stack } from '../../src/core/pixels/stack.ts';

/** The events that turn the first stack into the second. */
export function layerEvents(before: Stack, after: Stack): EngineEvent[] {
  const events: EngineEvent[] = [];
  const old = new Map(before.layers.map((layer) => [layer.id, layer]));
  const now = new Map(after.layers.map((layer) => [layer.id, layer]));
  for (const layerId of old.keys())
    if (!now.has(layerId)) events.push({ type: 'layerDeleted', data: { layerId } });
  const order = before.layers.map(({ id }) => id).filter((id) => now.has(id));
  for (const [index, layer] of after.layers.entries()) {
    const layerId = layer.id;
    const below = after.layers[index - 1]?.id ?? -1;
    const known = old.get(layerId);
    if (!known) {
      const { name } = layer;
      events.push({ type: 'layerCreated', data: { layerId, name, uponLayerId: below, isLayerGroup: false } });
      order.splice(index, 0, layerId);
      // Without a layer below, listeners put a new layer on top.
      if (below < 0 && order.length > 1)
        events.push({ type: 'layerMoved', data: { layerId, targetBelowLayerId: below } });
    } else if (order[index] !== layerId) {
      order.splice(order.indexOf(layerId), 1);
      order.splice(index, 0, layerId);
      events.push({ type: 'layerMoved', data: { layerId, targetBelowLayerId: below } });
    }
    events.push(...lookEvents(known ?? { ...layer, ...plainLook }, layer));
  }
  if (before.background !== after.background) {
    const [r, g, b] = after.background.color.map((value) => value / 255) as [number, number, number];
    events.push({ type: 'backgroundLayerChanged', data: { r, g, b, isHidden: after.background.isHidden } });
  }
  return events;
}

function lookEvents(old: Layer, now: Layer): EngineEvent[] {
  const events: EngineEvent[] = [];
  const layerId = now.id;
  if (old === now) return events;
  if (old.name !== now.name) events.push({ type: 'layerNameChanged', data: { layerId, name: now.name } });
  if (old.opacity !== now.opacity)
    events.push({ type: 'layerAlphaChanged', data: { layerId, alpha: now.opacity } });
  if (old.blend !== now.blend)
    events.push({ type: 'layerBlendChanged', data: { layerId, blendType: now.blend } });
  if (old.isHidden !== now.isHidden) {
    events.push({ type: 'layerHiddenChanged', data: { layerId, hidden: now.isHidden } });
  }
  if (old.isLocked !== now.isLocked) {
    events.push({ type: 'layerLockChanged', data: { layerId, locked: now.isLocked } });
  }
  if (old.isAlphaLocked !== now.isAlphaLocked) {
    events.push({ type: 'layerAlphaLockChanged', data: { layerId, alphaLocked: now.isAlphaLocked } });
  }
  if (old.isClipped !== now.isClipped) {
    events.push({ type: 'layerClipMaskChanged', data: { layerId, clipMask: now.isClipped } });
  }
  return events;
}
