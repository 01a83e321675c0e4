import * as v from 'valibot';
import { asJsonMap, type JsonMap } from '../core/json.ts';

/*
 * Fields for the schemas of the service's records. A missing or null field takes its default. A value of the wrong type
 * fails the whole reply.
 *
 *   const bannerSchema = v.object({ id: requiredInteger, title: text, endTime: optionalText });
 *   export type Banner = Readonly<v.InferOutput<typeof bannerSchema>>;
 *   export const parseBanner = (data: unknown): Banner => v.parse(bannerSchema, data);
 */

/** For ids, and other numbers that a record can't do without. */
export const requiredInteger = v.pipe(v.number(), v.transform(Math.trunc));
export const integer = v.nullish(requiredInteger, 0);
export const text = v.nullish(v.string(), '');
export const optionalText = v.nullish(v.string(), null);
export const flag = v.nullish(v.boolean(), false);

export const jsonMap = v.custom<JsonMap>((value) => asJsonMap(value) !== undefined);

export function listOf<T>(item: v.GenericSchema<unknown, T>) {
  return v.nullish(v.pipe(v.array(item), v.readonly()), []);
}
