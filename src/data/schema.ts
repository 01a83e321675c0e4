import * as v from 'valibot';
import { asJsonMap, type JsonMap } from '../core/json.ts';

/*
 * The fields of which the service's records are made. What is missing or null takes the default; a value of
 * another type fails the whole record, and with it the reply.
 *
 *   const bannerSchema = v.object({ id: requiredInteger, title: text, endTime: optionalText });
 *   export type Banner = Readonly<v.InferOutput<typeof bannerSchema>>;
 *   export const parseBanner = (data: unknown): Banner => v.parse(bannerSchema, data);
 */

/** A number without which the record makes no sense. */
export const requiredInteger = v.pipe(v.number(), v.transform(Math.trunc));
export const integer = v.nullish(requiredInteger, 0);
export const text = v.nullish(v.string(), '');
export const optionalText = v.nullish(v.string(), null);
export const flag = v.nullish(v.boolean(), false);

export const jsonMap = v.custom<JsonMap>((value) => asJsonMap(value) !== undefined);

export function listOf<T>(item: v.GenericSchema<unknown, T>) {
  return v.nullish(v.pipe(v.array(item), v.readonly()), []);
}
