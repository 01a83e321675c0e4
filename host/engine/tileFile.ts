import { openTemporaryFolder } from '../../src/core/files.ts';
import type { StoredTile } from './pictures.ts';
import { tileSize } from '../../src/core/pixels/surface.ts';

/** Each tile has a place of this many bytes. */
const placeSize = tileSize * tileSize * 4;

type Pixels = Uint32Array<ArrayBuffer>;

interface Place {
  readonly start: number;
  readonly length: number;
}

/** What workers can do with a file besides. */
interface SyncFile {
  read(buffer: Pixels, options: { readonly at: number }): number;
  write(buffer: Pixels, options: { readonly at: number }): number;
}

/** Tiles of layers on the disk, where they take up no memory and cost no packing. Only for workers. */
export class TileFile {
  #opening: Promise<void> | undefined;
  #file: SyncFile | undefined;
  /** Where each tile lies and how long it is, or its pixels where the disk is full. */
  readonly #layers = new Map<number, Map<number, Place | Pixels>>();
  readonly #freePlaces: number[] = [];
  #end = 0;

  open(): Promise<void> {
    this.#opening ??= openFile().then(
      (file) => {
        this.#file = file;
      },
      (error: unknown) => console.warn('[画布引擎][TileFile.open]:副本改存内存', error),
    );
    return this.#opening;
  }

  /** Gives up the tiles of all other layers. */
  retain(layerIds: ReadonlySet<number>): void {
    for (const [layerId, tiles] of this.#layers) {
      if (layerIds.has(layerId)) continue;
      for (const tile of tiles.keys()) this.write(layerId, tile, undefined);
      this.#layers.delete(layerId);
    }
  }

  write(layerId: number, tile: number, pixels: Pixels | undefined): void {
    const tiles = this.#layers.get(layerId) ?? new Map<number, Place | Pixels>();
    this.#layers.set(layerId, tiles);
    const old = tiles.get(tile);
    if (old && 'start' in old) this.#freePlaces.push(old.start);
    tiles.delete(tile);
    if (!pixels) return;
    const start = this.#freePlaces.pop() ?? this.#end;
    try {
      if (!this.#file) throw new Error('There is no file');
      this.#file.write(pixels, { at: start });
      this.#end = Math.max(this.#end, start + placeSize);
      tiles.set(tile, { start, length: pixels.length });
    } catch {
      if (start < this.#end) this.#freePlaces.push(start);
      tiles.set(tile, pixels);
    }
  }

  read(layerId: number): StoredTile[] {
    return [...(this.#layers.get(layerId) ?? [])].map(([tile, kept]) => {
      if (!('start' in kept)) return { layerId, tile, pixels: kept.slice() };
      const pixels = new Uint32Array(kept.length);
      this.#file!.read(pixels, { at: kept.start });
      return { layerId, tile, pixels };
    });
  }
}

async function openFile(): Promise<SyncFile> {
  const { path } = await openTemporaryFolder();
  let folder = await navigator.storage.getDirectory();
  for (const name of path.split('/').filter(Boolean)) {
    folder = await folder.getDirectoryHandle(name, { create: true });
  }
  const handle = await folder.getFileHandle('tiles', { create: true });
  return (handle as unknown as { createSyncAccessHandle(): Promise<SyncFile> }).createSyncAccessHandle();
}
