import type { Change, Drawing } from './drawing.ts';
import type { StoredTile } from './pictures.ts';
import type { Surroundings } from './desk.ts';
import type { Surface } from '../../src/core/pixels/surface.ts';

/** In tiles: as many as a stroke touches. */
const mostSpare = 24;

/** Keeps a copy of the document with the other worker, from which a new engine goes on should this one die. */
export class SafeCopy {
  readonly #surroundings: Surroundings;
  /** Layers whose pixels are there already. */
  #copied = new Set<Surface>();
  /** Memory that came back: most tiles are of one size. */
  #spare: Uint32Array<ArrayBuffer>[] = [];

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
        const pixels = surface.cut(surface.tileRect(tile), this.#spare.pop());
        if (pixels || !isNew) tiles.push({ layerId: id, tile, pixels });
      }
    }
    this.#copied = new Set(stack.layers.map(({ surface }) => surface));
    const layers = stack.layers.map(({ surface: _surface, ...layer }) => layer);
    const document = { width, height, ground: stack.ground, activeId, layers };
    this.#surroundings.pictures.tools.copy.keep(document, tiles).then(
      (spare) => {
        this.#spare = [...spare, ...this.#spare].slice(0, mostSpare);
      },
      // Its worker has died, and the next one gets all.
      () => undefined,
    );
  }

  /** The other worker is a new one, and has nothing. */
  lose(): void {
    this.#copied.clear();
  }

  remove(): void {
    this.#surroundings.pictures.tools.copy.forget().catch(() => undefined);
  }
}
