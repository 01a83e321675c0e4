import * as v from 'valibot';
import { isPlainName } from '../../core/files.ts';
import { requiredInteger } from '../../data/schema.ts';

const optionalNumber = v.nullish(requiredInteger);
const optionalFlag = v.nullish(v.boolean());

/** A layer whose pixels have changed since the last save. */
const dirtyLayerSchema = v.object({
  /** The engine's number. */
  layerId: requiredInteger,
  /** A PNG that the page has written for this save. For an emptied layer, a small transparent one. */
  imagePath: v.string(),
  offsetX: v.nullish(requiredInteger, 0),
  /** From the bottom of the document to the lower edge of the picture. */
  offsetY: v.nullish(requiredInteger, 0),
});

const stackEntrySchema = v.object({
  layerId: v.nullish(requiredInteger, 0),
  /** It becomes part of a file's name. */
  stableLayerId: v.pipe(
    v.nullish(v.string(), ''),
    v.transform((id) => (isPlainName(id) ? id : '')),
  ),
  isLayerGroup: optionalFlag,
  name: v.nullish(v.string(), ''),
  alpha: v.nullish(v.number()),
  /** Around what is painted; 0 for an empty layer. */
  imageWidth: optionalNumber,
  imageHeight: optionalNumber,
  isHidden: optionalFlag,
  isLocked: optionalFlag,
  isAlphaLocked: optionalFlag,
  clipMask: optionalFlag,
  isAiGenerated: optionalFlag,
  blendType: optionalNumber,
});

/** What a drawing page sends to be saved. Nothing of it is believed: it may be another host's. */
export const saveRequestSchema = v.object({
  canvasId: v.nullish(v.string(), ''),
  mode: v.nullish(v.string(), 'full'),
  dirtyLayers: v.nullish(v.array(dirtyLayerSchema), []),
  /** All layers, the top one first. One that is missing is deleted. */
  layerStack: v.nullish(v.array(stackEntrySchema), []),
  background: v.nullish(
    v.object({
      r: v.nullish(v.number(), 1),
      g: v.nullish(v.number(), 1),
      b: v.nullish(v.number(), 1),
      isHidden: v.nullish(v.boolean(), false),
    }),
  ),
  /** The whole work as PNG, made by the page. */
  previewImagePath: v.nullish(v.string(), ''),
  /** Another save follows soon, with the preview. */
  isInterim: v.nullish(v.boolean(), false),
  documentWidth: optionalNumber,
  documentHeight: optionalNumber,
  selectedLayerId: optionalNumber,
});

export type SaveRequest = v.InferInput<typeof saveRequestSchema>;
export type ReadSaveRequest = v.InferOutput<typeof saveRequestSchema>;
export type StackEntry = v.InferOutput<typeof stackEntrySchema>;
