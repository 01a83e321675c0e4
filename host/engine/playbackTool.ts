import { fileName, listFolder, removeFile } from '../../src/core/files.ts';
import type { Easel } from './easel.ts';
import type { Workshop } from './workshop.ts';

/** A frame's longer side is at most this. */
const frameSide = 1280;
/** More would fill the device, and make a film that nobody watches to its end. */
const mostFrames = 500;

/** Whether a frame stays when there have been so many: all, later every other one, then every fourth and so on. */
export function staysInFilm(frame: number, count: number): boolean {
  return frame === count || frame % 2 ** Math.max(0, Math.ceil(Math.log2(count / mostFrames))) === 0;
}

/** Keeps frames of the picture as it changes, from which a film of the work is made: always of its whole course. */
export class PlaybackTool {
  #folder: string | undefined;
  #count = 0;
  /** The numbers of those that are there. */
  #frames: readonly number[] = [];
  #isOn = false;
  readonly #workshop: Workshop;

  constructor(workshop: Workshop) {
    this.#workshop = workshop;
    workshop.capture = (easel) => this.#capture(easel);
  }

  /** Goes on after the frames that lie there already. */
  async setFolder(path: string): Promise<void> {
    const files = await listFolder(`${path}/frames`);
    this.#frames = files.map((file) => Number(/^(\d+)\.jpg$/.exec(fileName(file.path))?.[1] ?? 0));
    this.#folder = path;
    this.#count = this.#frames.reduce((a, b) => Math.max(a, b), 0);
  }

  setEnabled(isEnabled: boolean): void {
    this.#isOn = isEnabled;
  }

  frameCount(): number {
    return this.#count;
  }

  /** Only what has changed is handed on, for the next stroke may begin at once. */
  #capture({ width, height, display }: Easel): void {
    if (!this.#isOn || this.#folder === undefined) return;
    this.#count += 1;
    const count = this.#count;
    const folder = `${this.#folder}/frames`;
    const pathOf = (frame: number) => `${folder}/${String(frame).padStart(8, '0')}.jpg`;
    const path = pathOf(count);
    const frames = [...this.#frames, count];
    this.#frames = frames.filter((frame) => staysInFilm(frame, count));
    const surplus = frames.filter((frame) => !staysInFilm(frame, count));
    const level = Math.max(0, Math.ceil(Math.log2(Math.max(width, height) / frameSide)));
    const size = { width: Math.ceil(width / 2 ** level), height: Math.ceil(height / 2 ** level) };
    this.#workshop.pictures.tools.frames
      .write(display.takeForFilm(level), size, path)
      .then(async () => {
        this.#workshop.emit({ type: 'compositionFrameReady', data: { queuedFrames: count } });
        for (const frame of surplus) await removeFile(pathOf(frame));
      })
      .catch((error: unknown) => console.warn('[作品回放]', path, error));
  }
}
