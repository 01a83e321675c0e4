/** What a layer is called when its name is unknown. */
export const placeholderName = '图层';

/** The next free name for a new layer. */
export function nextDefaultLayerName(names: readonly string[]): string {
  const used = new Set(names.map((known) => Number(/^(?:图层|\?+)\s*(\d+)$/.exec(known.trim())?.[1])));
  let free = 1;
  while (used.has(free)) free += 1;
  return `${placeholderName} ${free}`;
}

/** The name of a layer's copy. Copies of copies don't pile up suffixes. */
export function copyLayerName(layerName: string): string {
  const base = layerName.trim().replace(/(?:\s*副本(?:\s+\d+)?)+$/, '');
  return `${base.trim() || placeholderName} 副本`;
}
