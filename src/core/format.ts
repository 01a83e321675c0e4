export function twoDigits(value: number): string {
  return String(value).padStart(2, '0');
}

/** "03-28", or "2024-03-28" in another year. */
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

/** ISO 8601 in local time, without a zone. `parseDateTime` reads it. */
export function formatDateTime(date: Date): string {
  return new Date(date.getTime() - date.getTimezoneOffset() * 60_000).toISOString().slice(0, -1);
}

/** ISO 8601; local time if there is no zone. */
export function parseDateTime(value: unknown): Date | undefined {
  if (typeof value !== 'string') return undefined;
  const text = value.trim();
  if (!/^[+-]?\d{4,6}-?\d{2}-?\d{2}/.test(text)) return undefined;
  // `Date` would read a date without time as UTC.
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

/** The shortest form, for the narrow space beside a heart. */
export function formatCompactCount(count: number): string {
  if (count < 1000) return String(count);
  return count < 10_000 ? `${(count / 1000).toFixed(1)}k` : `${(count / 10_000).toFixed(1)}万`;
}

/** Tells items with the same name apart, for screen readers. */
export function placeAmong<T>(items: readonly T[], item: T): string {
  return items.length < 2 ? '' : `，第${items.indexOf(item) + 1}项，共${items.length}项`;
}

export function formatByteSize(bytes: number): string {
  if (bytes < 1) return '0B';
  if (bytes < 1024) return `${bytes}B`;
  const [size, unit] =
    bytes < 1024 ** 2 ? [1024, 'KB'] : bytes < 1024 ** 3 ? [1024 ** 2, 'MB'] : [1024 ** 3, 'GB'];
  return (bytes / size).toFixed(1) + unit;
}
