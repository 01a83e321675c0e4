import * as v from 'valibot';
import { asJsonMap, toByteList } from '../core/json.ts';
import { clamp } from '../core/pixels/geometry.ts';
import { flag, integer, requiredInteger, text } from '../data/schema.ts';

export interface LayerStackSnapshot {
  /** Top layer first. */
  readonly layers: readonly LayerStackSnapshotLayer[];
  readonly selectedLayerId: number | undefined;
  readonly background: LayerStackBackground | undefined;
}

type LayerStackSnapshotLayer = Readonly<v.InferOutput<typeof snapshotLayer>>;

/** Channels from 0 to 1. */
type LayerStackBackground = Readonly<v.InferOutput<typeof snapshotBackground>>;

const share = v.nullish(v.number(), 1);

const snapshotLayer = v.pipe(
  v.object({
    layerId: integer,
    name: v.pipe(
      text,
      v.transform((name) => name.trim() || '图层'),
    ),
    opacity: v.optional(v.unknown()),
    alpha: v.optional(v.unknown()),
    isHidden: flag,
    isLocked: flag,
    isAlphaLocked: flag,
    clipMask: flag,
    isLayerGroup: flag,
    blendType: integer,
    mergeTargetBelowLayerId: v.nullish(requiredInteger),
    /** The rectangle around the paint, from the left and lower edges of the document; all 0 for an empty layer. */
    imageOffsetX: integer,
    imageOffsetY: integer,
    imageWidth: integer,
    imageHeight: integer,
  }),
  v.transform(({ alpha, ...layer }) => ({ ...layer, opacity: readOpacity(layer.opacity, alpha) })),
);

const snapshotBackground = v.object({ r: share, g: share, b: share, isHidden: flag });

/** Some engines send `alpha` instead, from 0 to 1 or in percent. */
function readOpacity(opacity: unknown, alpha: unknown): number {
  const value =
    typeof opacity === 'number' ? opacity : typeof alpha !== 'number' ? 1 : alpha > 1 ? alpha / 100 : alpha;
  return clamp(value, 0, 1);
}

/** Fails on a value of the wrong type, since layers that are missing here would be deleted in storage. */
export function parseLayerStackSnapshot(reply: unknown): LayerStackSnapshot {
  const { layers, selectedLayerId, backgroundLayer } = asJsonMap(reply) ?? {};
  return {
    layers: (Array.isArray(layers) ? layers : [])
      .filter((layer) => asJsonMap(layer))
      .map((layer) => v.parse(snapshotLayer, layer))
      .filter(({ layerId }) => layerId > 0),
    selectedLayerId:
      typeof selectedLayerId === 'number' && selectedLayerId >= 1 ? Math.trunc(selectedLayerId) : undefined,
    background: asJsonMap(backgroundLayer) && v.parse(snapshotBackground, backgroundLayer),
  };
}

/** A layer's paint, cropped to its bounds. `offsetY` is measured from the lower edge of the document. */
export type LayerPixelReadout = Readonly<v.InferOutput<typeof pixelReadout>>;

const pixelReadout = v.object({
  offsetX: integer,
  offsetY: integer,
  width: integer,
  height: integer,
  documentWidth: integer,
  documentHeight: integer,
  /** PNG. */
  image: v.pipe(
    v.optional(v.unknown(), null),
    v.transform((image) => toByteList(image) ?? new Uint8Array()),
  ),
});

/** Undefined for an empty layer. */
export function parseLayerPixelReadout(reply: unknown): LayerPixelReadout | undefined {
  const pixels = v.parse(pixelReadout, reply ?? {});
  return pixels.image.length > 0 && pixels.width > 0 && pixels.height > 0 ? pixels : undefined;
}
