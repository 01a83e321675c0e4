import * as v from 'valibot';
import { isPlainName } from '../../core/files.ts';
import { asJsonMap } from '../../core/json.ts';
import { requiredInteger } from '../../data/schema.ts';

const optionalNumber = v.nullish(requiredInteger);
const optionalFlag = v.nullish(v.boolean());

/** Ignores everything but maps. */
const mapsOf = <T extends v.GenericSchema>(entry: T) =>
  v.pipe(
    v.custom<readonly v.InferInput<T>[]>(Array.isArray),
    v.transform((list) => list.filter(asJsonMap)),
    v.array(entry),
  );

/** A layer whose pixels have changed since the last save. Without an id or a file, the save fails. */
const dirtyLayerSchema = v.object({
  /** The engine's id. */
  layerId: v.fallback(requiredInteger, 0),
  /** A PNG that the page has written for this save. For a cleared layer, it is small and transparent. */
  imagePath: v.fallback(v.string(), ''),
  /** If these are missing, the save uses those of the layer stack. */
  offsetX: optionalNumber,
  /** Distance between the lower edges of the document and the picture. */
  offsetY: optionalNumber,
});

const stackEntrySchema = v.object({
  layerId: v.nullish(requiredInteger, 0),
  /** Becomes part of a file name. */
  stableLayerId: v.pipe(
    v.nullish(v.string(), ''),
    v.transform((id) => (isPlainName(id) ? id : '')),
  ),
  isLayerGroup: optionalFlag,
  name: v.nullish(v.string(), ''),
  alpha: v.nullish(v.number()),
  imageOffsetX: optionalNumber,
  imageOffsetY: optionalNumber,
  /** Size of the painted area; 0 for an empty layer. */
  imageWidth: optionalNumber,
  imageHeight: optionalNumber,
  isHidden: optionalFlag,
  isLocked: optionalFlag,
  isAlphaLocked: optionalFlag,
  clipMask: optionalFlag,
  isAiGenerated: optionalFlag,
  blendType: optionalNumber,
});

/** What a drawing page sends to be saved. Another host may have written it, so everything is checked. */
export const saveRequestSchema = v.object({
  canvasId: v.nullish(v.string(), ''),
  mode: v.nullish(v.string(), 'full'),
  dirtyLayers: v.nullish(mapsOf(dirtyLayerSchema), []),
  /** All layers, top first. Stored layers that are missing here are deleted. */
  layerStack: v.nullish(mapsOf(stackEntrySchema), []),
  background: v.nullish(
    v.object({
      r: v.nullish(v.number(), 1),
      g: v.nullish(v.number(), 1),
      b: v.nullish(v.number(), 1),
      isHidden: v.nullish(v.boolean(), false),
    }),
  ),
  /** A PNG of the whole drawing. */
  previewImagePath: v.nullish(v.string(), ''),
  /** Another save will follow soon, with a preview. */
  isInterim: v.nullish(v.boolean(), false),
  documentWidth: optionalNumber,
  documentHeight: optionalNumber,
  selectedLayerId: optionalNumber,
});

export type SaveRequest = v.InferInput<typeof saveRequestSchema>;
export type ReadSaveRequest = v.InferOutput<typeof saveRequestSchema>;
export type StackEntry = v.InferOutput<typeof stackEntrySchema>;
