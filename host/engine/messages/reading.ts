/*
 * Turns the arguments of messages into values that the engine can use, and refuses those that
 * don't fit. Small schemas for numbers, ids, colours and bytes are combined into larger ones, and
 * `takes` runs them before it calls a handler with the converted result. Fractions are cut off and
 * colour channels are clamped, but sides and layer ids out of range are refused.
 */
import * as v from 'valibot';
import { engineError } from '../../../src/core/host/engine/errors.ts';
import type { BrushChoice, Combination, Recording } from '../../../src/core/drawing/engine.ts';
import { clamp } from '../../../src/core/pixels/geometry.ts';

/** Handlers for all methods of a channel. They must accept every argument that the contract allows. */
export type Answers<Calls> = {
  /**
   * A handler gets only the first parameter of its method, and may return the result directly even
   * where the contract promises it later.
   */
  readonly [M in keyof Calls]: Calls[M] extends (...rest: infer A) => infer R
    ? (argument: Writable<A[0]>) => R | Awaited<R> | Promise<Awaited<R>>
    : never;
};

/** Schemas don't take readonly arrays. */
type Writable<T> = T extends Uint8Array
  ? Uint8Array<ArrayBuffer>
  : { -readonly [K in keyof T]: Writable<T[K]> };

/** Refuses arguments that don't fit the schema, before anything happens. */
export function takes<S extends v.GenericSchema, R>(schema: S, answer: (argument: v.InferOutput<S>) => R) {
  // A refused argument throws at once, even if the answer itself would be a promise.
  return (argument: v.InferInput<S>): R => {
    const read = v.safeParse(schema, argument);
    if (read.success) return answer(read.output);
    // Only the first issue is reported. If it concerns the argument as a whole, it has no path,
    // hence the fallback text.
    const [issue] = read.issues;
    throw engineError('INVALID_ARGUMENT', `${v.getDotPath(issue) ?? 'The argument'}: ${issue.message}`);
  };
}

export const real = v.pipe(v.number(), v.finite());
export const integer = v.pipe(real, v.transform(Math.trunc));
/**
 * Truncation comes before the range check: 8192.9 passes as 8192, while 0.9 becomes 0 and is
 * refused.
 */
const side = v.pipe(integer, v.minValue(1), v.maxValue(8192));
export const size = v.object({ width: side, height: side });
export const flag = v.optional(v.boolean(), false);
export const properties = v.record(v.string(), v.unknown());

export const layerId = v.pipe(integer, v.minValue(1));
/**
 * An empty list passes.
 */
export const layerIds = v.array(layerId);
/** Numbers below 1 stand for no layer. */
export const anyLayerId = v.pipe(
  v.optional(integer, -1),
  v.transform((id) => (id > 0 ? id : undefined)),
);

/**
 * The copy gives the handler its own buffer, which the sender can't change later.
 */
export const bytes = v.pipe(
  v.instance(Uint8Array),
  v.minLength(1),
  v.transform((value) => new Uint8Array(value)),
);

const byte = v.pipe(
  real,
  v.transform((value) => clamp(Math.round(value), 0, 255)),
);
export const color = v.tuple([byte, byte, byte]);

export const brushSettings = v.pipe(
  v.object({ properties, drawMode: v.picklist([1, 2]), resetImage: flag }),
  v.transform((given): BrushChoice => ({
    properties: given.properties,
    erases: given.drawMode === 2,
    hasNewImages: given.resetImage,
  })),
);
export const imageName = v.object({ name: v.string(), type: integer });

export const combination = v.pipe(
  v.optional(v.picklist([0, 1, 2]), 0),
  v.transform((action): Combination => (['replace', 'add', 'subtract'] as const)[action]),
);

/**
 * `addsStep` decides first: without it the result is 'none', whether or not the change has ended.
 */
export function recordingOf(isEnded: boolean, addsStep: boolean): Recording {
  if (!addsStep) return 'none';
  return isEnded ? 'step' : 'live';
}
