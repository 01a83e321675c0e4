/* Texts for dates, counts and sizes, and tolerant readers of values from outside. */

export type JsonMap = Readonly<Record<string, unknown>>;

export function twoDigits(value: number): string {
  return String(value).padStart(2, '0');
}

/** Month and day, with the year when it isn't this one. */
export function formatShortDate(date: Date): string {
  const day = `${twoDigits(date.getMonth() + 1)}-${twoDigits(date.getDate())}`;
  return date.getFullYear() === new Date().getFullYear() ? day : `${date.getFullYear()}-${day}`;
}

export function formatRelativeTime(isoText: string): string {
  const date = parseDateTime(isoText);
  if (!date) return isoText;
  const minutes = Math.trunc((Date.now() - date.getTime()) / 60_000);
  if (minutes <= 0) return '刚刚';
  if (minutes < 60) return `${minutes}分钟前`;
  if (minutes < 24 * 60) return `${Math.trunc(minutes / 60)}小时前`;
  const days = Math.trunc(minutes / (24 * 60));
  return days > 29 ? formatShortDate(date) : `${days}天前`;
}

/** ISO 8601 in local time, without a zone: what `parseDateTime` reads. */
export function formatDateTime(date: Date): string {
  return new Date(date.getTime() - date.getTimezoneOffset() * 60_000).toISOString().slice(0, -1);
}

/** A date and time of ISO 8601; without a zone it is local time. */
export function parseDateTime(value: unknown): Date | undefined {
  if (typeof value !== 'string') return undefined;
  const text = value.trim();
  if (!/^[+-]?\d{4,6}-?\d{2}-?\d{2}/.test(text)) return undefined;
  // A date alone would be read as UTC.
  const date = new Date(/^\d{4}-\d{2}-\d{2}$/.test(text) ? `${text}T00:00` : text.replace(' ', 'T'));
  return Number.isNaN(date.getTime()) ? undefined : date;
}

export function formatCount(count: number): string {
  if (count < 10_000) return String(count);
  const [size, unit] = count > 99_999_999 ? [100_000_000, '亿'] : [10_000, '万'];
  return (count / size).toFixed(1).replace(/\.0$/, '') + unit;
}

export function formatCountWan(count: number): string {
  return count < 10_000 ? String(count) : `${(count / 10_000).toFixed(2)}万`;
}

/** Beside a heart there is room for little. */
export function formatCompactCount(count: number): string {
  if (count < 1000) return String(count);
  return count < 10_000 ? `${(count / 1000).toFixed(1)}k` : `${(count / 10_000).toFixed(1)}万`;
}

export function formatByteSize(bytes: number): string {
  if (bytes < 1) return '0B';
  if (bytes < 1024) return `${bytes}B`;
  const [size, unit] =
    bytes < 1024 ** 2 ? [1024, 'KB'] : bytes < 1024 ** 3 ? [1024 ** 2, 'MB'] : [1024 ** 3, 'GB'];
  return (bytes / size).toFixed(1) + unit;
}

/** The value as a text without surrounding blanks; numbers and truth values count, objects don't. */
export function textOrEmpty(value: unknown): string {
  return typeof value === 'string' || typeof value === 'number' || typeof value === 'boolean'
    ? String(value).trim()
    : '';
}

export function trimToNull(value: unknown): string | null {
  return textOrEmpty(value) || null;
}

export function asJsonMap(value: unknown): JsonMap | undefined {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
    ? (value as JsonMap)
    : undefined;
}

/** What a reply carries under "data", or the reply itself. */
export function unwrapDataMap(value: unknown): JsonMap {
  const map = asJsonMap(value) ?? {};
  return asJsonMap(map.data) ?? map;
}

export function extractItemsList(reply: JsonMap): readonly JsonMap[] {
  const items = reply.items ?? asJsonMap(reply.data)?.items;
  if (!Array.isArray(items)) return [];
  return items.map((item) => {
    const map = asJsonMap(item);
    if (!map) throw new TypeError('An item is not a map');
    return map;
  });
}

export function parseIntLenient(value: unknown): number | undefined {
  if (typeof value === 'number') return Number.isFinite(value) ? Math.trunc(value) : undefined;
  const text = textOrEmpty(value);
  return /^[+-]?\d+$/.test(text) ? Number(text) : undefined;
}

/** A colour as one number: alpha, red, green, blue. */
export type Argb = number;

/** The colour for a style sheet, without its alpha. */
export function formatCssColor(color: Argb): string {
  return `#${(color & 0xffffff).toString(16).padStart(6, '0')}`;
}

/** An opaque colour of its three parts, each from 0 to 255. */
export function colorFromRgb([red, green, blue]: readonly [red: number, green: number, blue: number]): Argb {
  return ((255 << 24) | (red << 16) | (green << 8) | blue) >>> 0;
}

/** The form in which colours go to the drawing engine. */
export function rgbFromColor(color: Argb): readonly [red: number, green: number, blue: number] {
  return [(color >> 16) & 0xff, (color >> 8) & 0xff, color & 0xff];
}

export function isPngBytes(bytes: Uint8Array): boolean {
  return bytes.length > 15 && [0x89, 0x50, 0x4e, 0x47].every((byte, index) => bytes[index] === byte);
}

export function toByteList(value: unknown): Uint8Array | undefined {
  if (value instanceof Uint8Array) return value;
  if (!Array.isArray(value) || !value.every((item) => typeof item === 'number')) return undefined;
  return Uint8Array.from(value, (item) => Math.trunc(item));
}
