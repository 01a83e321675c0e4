/* Lenient readers for values from outside. */

export type JsonMap = Readonly<Record<string, unknown>>;

/** Trimmed. Numbers and booleans count as text, objects don't. */
export function textOrEmpty(value: unknown): string {
  return typeof value === 'string' || typeof value === 'number' || typeof value === 'boolean'
    ? String(value).trim()
    : '';
}

export function trimToNull(value: unknown): string | null {
  // Text of spaces only becomes null, but 0 and false stay, as "0" and "false".
  return textOrEmpty(value) || null;
}

export function asJsonMap(value: unknown): JsonMap | undefined {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
    ? (value as JsonMap)
    : undefined;
}

/** Skips items that aren't maps. Empty for other values. */
export function mapsIn(list: unknown): readonly JsonMap[] {
  return Array.isArray(list) ? list.map(asJsonMap).filter((map) => map !== undefined) : [];
}

/** The reply's "data", or the reply itself. */
export function unwrapDataMap(value: unknown): JsonMap {
  const map = asJsonMap(value) ?? {};
  return asJsonMap(map.data) ?? map;
}

export function extractItemsList(reply: JsonMap): readonly JsonMap[] {
  // A null `items` at the top also falls through to the one in `data`.
  const items = reply.items ?? asJsonMap(reply.data)?.items;
  if (!Array.isArray(items)) return [];
  return items.map((item) => {
    const map = asJsonMap(item);
    // Unlike `mapsIn`, one bad item fails the whole list instead of shortening it unnoticed.
    if (!map) throw new TypeError('An item is not a map');
    return map;
  });
}

export function parseIntLenient(value: unknown): number | undefined {
  // Numbers lose their fraction towards zero, so -2.7 gives -2, while the text "2.7" gives
  // undefined because only whole digits with an optional sign match.
  if (typeof value === 'number') return Number.isFinite(value) ? Math.trunc(value) : undefined;
  const text = textOrEmpty(value);
  return /^[+-]?\d+$/.test(text) ? Number(text) : undefined;
}

export function toByteList(value: unknown): Uint8Array | undefined {
  // Hands back the same array, not a copy, so later changes to it show in both places.
  if (value instanceof Uint8Array) return value;
  if (!Array.isArray(value) || !value.every((item) => typeof item === 'number')) return undefined;
  // Values outside 0 to 255 wrap around: 256 becomes 0 and -1 becomes 255.
  return Uint8Array.from(value, (item) => Math.trunc(item));
}
