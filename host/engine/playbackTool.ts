import { listFolder, fileName } from '../../src/core/files.ts';
import type { Desk } from './desk.ts';
import type { Studio } from './studio.ts';

/** A frame's longer side is at most this. */
const frameSide = 1280;

/** Keeps a frame of the picture after each change, from which a film of the work is made. */
export class PlaybackTool {
  #folder: string | undefined;
  #count = 0;
  #isOn = false;
  readonly #studio: Studio;

  constructor(studio: Studio) {
    this.#studio = studio;
    studio.capture = (desk) => this.#capture(desk);
  }

  /** Goes on after the frames that lie there already. */
  async setFolder(path: string): Promise<void> {
    const files = await listFolder(`${path}/frames`);
    const numbers = files.map((file) => Number(/^(\d+)\.jpg$/.exec(fileName(file.path))?.[1] ?? 0));
    this.#folder = path;
    this.#count = Math.max(0, ...numbers);
  }

  setEnabled(isEnabled: boolean): void {
    this.#isOn = isEnabled;
  }

  frameCount(): number {
    return this.#count;
  }

  /** Only what has changed is handed on, for the next stroke may begin at once. */
  #capture({ width, height, display }: Desk): void {
    if (!this.#isOn || this.#folder === undefined) return;
    this.#count += 1;
    const count = this.#count;
    const path = `${this.#folder}/frames/${String(count).padStart(8, '0')}.jpg`;
    const level = Math.max(0, Math.ceil(Math.log2(Math.max(width, height) / frameSide)));
    const size = { width: Math.ceil(width / 2 ** level), height: Math.ceil(height / 2 ** level) };
    this.#studio.pictures.tools.frames
      .write(display.takeForFilm(level), size, path)
      .then(() => this.#studio.emit({ type: 'compositionFrameReady', data: { queuedFrames: count } }))
      .catch((error: unknown) => console.warn('[作品回放]', path, error));
  }
}
