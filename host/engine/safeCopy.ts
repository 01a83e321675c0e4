import type { Change, Drawing } from './drawing.ts';
import type { StoredTile } from './pictures.ts';
import type { Surroundings } from './desk.ts';
import type { Surface } from '../../src/core/pixels/surface.ts';

/** Keeps a copy of the document with the other worker, from which a new engine goes on should this one die. */
export class SafeCopy {
  readonly #surroundings: Surroundings;
  /** Layers whose pixels are there already. */
  #copied = new Set<Surface>();

  constructor(surroundings: Surroundings) {
    this.#surroundings = surroundings;
  }

  update({ width, height, stack }: Drawing, activeId: number, painted: Change['painted'] = []): void {
    const tiles: StoredTile[] = [];
    for (const { id, surface } of stack.layers) {
      const isNew = !this.#copied.has(surface);
      const parts = isNew
        ? [surface.whole]
        : painted.filter((part) => part.surface === surface).map(({ rect }) => rect);
      for (const tile of new Set(parts.flatMap((rect) => surface.tilesIn(rect)))) {
        const pixels = surface.cut(surface.tileRect(tile));
        if (pixels || !isNew) tiles.push({ layerId: id, tile, pixels });
      }
    }
    this.#copied = new Set(stack.layers.map(({ surface }) => surface));
    const layers = stack.layers.map(({ surface: _surface, ...layer }) => layer);
    this.#surroundings.pictures.tell(
      'copy',
      'keep',
      { width, height, ground: stack.ground, activeId, layers },
      tiles,
    );
  }

  /** The other worker is a new one, and has nothing. */
  lose(): void {
    this.#copied.clear();
  }

  remove(): void {
    this.#surroundings.pictures.tell('copy', 'forget');
  }
}
