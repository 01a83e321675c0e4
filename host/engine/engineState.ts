import { readBytes } from '../../src/core/files.ts';
import { engineError } from '../../src/core/host/engine/errors.ts';
import type { Pixels } from '../../src/core/pixels/geometry.ts';
import { readPng } from '../../src/core/pixels/png.ts';
import { EngineDocument } from './engineDocument.ts';
import type { Canvases } from './display.ts';
import type { EngineEvent } from '../../src/core/drawing/engine.ts';
import type { PictureTools } from './pictures.ts';
import type { RemoteTools } from './remote.ts';
import { Strokes } from './strokes.ts';
import type { Frame } from '../../src/core/drawing/placement.ts';

/** Shared by all tools: the open document, its view and the strokes. */
export class EngineState {
  readonly strokes = new Strokes();
  readonly emit: (event: EngineEvent) => void;
  /** Ends a pending change, such as a transform or the preview of a fill. */
  settle: (() => void) | undefined;
  capture: ((doc: EngineDocument, isUndo?: boolean) => void) | undefined;
  canvases: Canvases | undefined;
  frame: Frame = { width: 1, height: 1, pixelRatio: 1, leftReserve: 0 };
  #pictures: RemoteTools<PictureTools>;
  #doc: EngineDocument | undefined;

  constructor(pictures: RemoteTools<PictureTools>, emit: (event: EngineEvent) => void) {
    this.#pictures = pictures;
    this.emit = emit;
  }

  get pictures(): RemoteTools<PictureTools> {
    return this.#pictures;
  }

  /** Set again when the other worker was restarted, and has no copy of the document. */
  set pictures(pictures: RemoteTools<PictureTools>) {
    const old = this.#pictures;
    this.#pictures = pictures;
    old.lose(engineError('ENGINE_LOST', 'Pictures can not be read or written for a moment'));
    void this.#doc?.copyAll();
    this.#doc?.display.filmAll();
  }

  get openDoc(): EngineDocument | undefined {
    return this.#doc;
  }

  get doc(): EngineDocument {
    if (!this.#doc) throw engineError('SDK_NOT_READY', 'No document is open');
    return this.#doc;
  }

  open(width: number, height: number): EngineDocument {
    this.close();
    this.#doc = new EngineDocument(width, height, this);
    this.#doc.display.showOn(this.canvases, this.frame);
    return this.#doc;
  }

  close(): void {
    this.strokes.close();
    this.settle?.();
    this.#doc?.close();
    this.#doc = undefined;
  }

  setView(canvases: Canvases | undefined, frame: Frame): void {
    this.canvases = canvases;
    this.frame = frame;
    this.#doc?.display.showOn(canvases, frame);
  }

  /**
   * The document for reading, as soon as all layers are there and no stroke is running. If `needsAll` is false, it
   * doesn't wait for layers that are still loading, but fails if one could not be loaded.
   */
  async docToRead(needsAll = true): Promise<EngineDocument> {
    const { doc } = this;
    await (needsAll ? doc.whole : Promise.race([doc.whole, Promise.resolve()]));
    await this.strokes.idle();
    if (doc !== this.#doc) throw engineError('SDK_NOT_READY', 'The document was closed');
    return doc;
  }

  /** The document for changes. Also ends pending ones. */
  async docToChange(): Promise<EngineDocument> {
    const doc = await this.docToRead();
    this.settle?.();
    return doc;
  }

  /** Decodes in this worker, because the other one may be busy with a save. */
  readonly readPicture = async (source: Uint8Array<ArrayBuffer> | string): Promise<Pixels> => {
    const bytes = typeof source === 'string' ? await readBytes(source) : source;
    if (!bytes) throw engineError('MISSING_FILE', `${String(source)} is not there`);
    return readPng(bytes) ?? this.#pictures.tools.png.read(bytes);
  };
}
