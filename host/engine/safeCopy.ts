import { HostError } from '../../src/core/host/channel.ts';
import type { Change, Artwork } from './artwork.ts';
import type { PictureTools, StoredPicture } from './pictures.ts';
import type { RemoteTools } from './remote.ts';
import type { StoredTile } from './tileFile.ts';
import type { Surface } from '../../src/core/pixels/surface.ts';

/**
 * Whether the copy may lack something, because a layer's file is unreadable or memory is short. After a crash, the new
 * worker gets everything anyway.
 */
export function isIncomplete(error: unknown): boolean {
  return !(error instanceof HostError && ['ENGINE_LOST', 'STORAGE_FULL'].includes(error.code));
}

/** In tiles. A stroke rarely touches more. */
const maxSpare = 24;

interface Keeper {
  /** Changes when the worker was restarted. */
  readonly pictures: RemoteTools<PictureTools>;
}

/** Keeps a copy of the document in the other worker, in case this one crashes. */
export class SafeCopy {
  readonly #keeper: Keeper;
  /** Calls `renew` once all layers are there. */
  readonly #copyAll: () => void;
  /** Layers that have already been copied. */
  #copied = new Set<Surface>();
  readonly #pictures = new Map<Surface, StoredPicture>();
  #isClosed = false;
  #isLost = false;
  #renewals = 0;
  /** Memory to reuse. Most tiles have the same size. */
  #spare: Uint32Array<ArrayBuffer>[] = [];

  constructor(keeper: Keeper, copyAll: () => void) {
    this.#keeper = keeper;
    this.#copyAll = copyAll;
  }

  /**
   * A new surface contains just this picture. Its file doesn't change while the document is open, so no copy is needed.
   */
  know(surface: Surface, picture: StoredPicture): void {
    this.#pictures.set(surface, picture);
  }

  update(artwork: Artwork, activeId: number, painted: Change['painted'] = []): void {
    if (this.#isLost) return;
    try {
      this.#send(artwork, activeId, painted, this.#copyAll);
    } catch {
      // Memory is short. Without a new copy, the change would never be saved.
      this.#copyAll();
    }
  }

  #send(artwork: Artwork, activeId: number, painted: Change['painted'], onFailure: () => void): void {
    const { width, height, stack } = artwork;
    const tiles: StoredTile[] = [];
    const pictures = new Map<number, StoredPicture>();
    for (const { id, surface } of stack.layers) {
      const isNew = !this.#copied.has(surface);
      const picture = this.#pictures.get(surface);
      if (picture) {
        pictures.set(id, picture);
        continue;
      }
      const parts = isNew
        ? [surface.whole]
        : painted.filter((part) => part.surface === surface).map(({ rect }) => rect);
      for (const tile of new Set(parts.flatMap((rect) => surface.tilesIn(rect)))) {
        const pixels = surface.cut(surface.tileRect(tile), this.#spare.pop());
        if (pixels || !isNew) tiles.push({ layerId: id, tile, pixels });
      }
    }
    this.#pictures.clear();
    this.#copied = new Set(stack.layers.map(({ surface }) => surface));
    const layers = stack.layers.map(({ surface: _surface, ...layer }) => layer);
    const document = { width, height, background: stack.background, activeId, layers };
    const renewals = this.#renewals;
    this.#keeper.pictures.tools.copy.keep(document, tiles, pictures).then(
      (spare) => {
        this.#spare = [...spare, ...this.#spare].slice(0, maxSpare);
      },
      (error: unknown) => {
        if (isIncomplete(error) && renewals === this.#renewals) onFailure();
      },
    );
  }

  /**
   * Call this if `renew` has to wait. Until then, the copy would contain only new changes, and everything else would be
   * restored blank.
   */
  lose(): void {
    this.#isLost = true;
  }

  /** Copies all pixels again, because the other worker was restarted or can't read its files. */
  renew(artwork: Artwork, activeId: number): void {
    // The other worker may already have a copy of the next document.
    if (this.#isClosed) return;
    this.#isLost = false;
    this.#renewals += 1;
    this.#forget();
    this.#copied.clear();
    // If memory is short, another try now would fail, too. The next save tries again.
    this.#send(artwork, activeId, [], () => this.lose());
  }

  close(): void {
    this.#isClosed = true;
    this.#forget();
  }

  #forget(): void {
    this.#keeper.pictures.tools.copy.forget().catch(() => undefined);
  }
}
