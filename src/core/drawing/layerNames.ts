/** For layers without a known name. */
export const placeholderName = '图层';

export function nextDefaultLayerName(names: readonly string[]): string {
  const used = new Set(names.map((known) => Number(/^(?:图层|\?+)\s*(\d+)$/.exec(known.trim())?.[1])));
  let free = 1;
  while (used.has(free)) free += 1;
  return `${placeholderName} ${free}`;
}

/** A copy of a copy doesn't get a second suffix. */
export function copyLayerName(layerName: string): string {
  const base = layerName.trim().replace(/(?:\s*副本(?:\s+\d+)?)+$/, '');
  return `${base.trim() || placeholderName} 副本`;
}
