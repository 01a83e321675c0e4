import { fileName, listFolder, removeFile } from '../../src/core/files.ts';
import type { OpenDocument } from './openDocument.ts';
import type { EngineState } from './engineState.ts';

/** The maximum for a frame's longer side. */
const frameSide = 1280;
/** More would fill the device, and make the film too long. */
const maxFrames = 500;

/**
 * Whether to keep a frame when there were `count`: at first all, later every second one, then every fourth, and so on.
 */
export function staysInFilm(frame: number, count: number): boolean {
  return frame === count || frame % 2 ** Math.max(0, Math.ceil(Math.log2(count / maxFrames))) === 0;
}

/** Records frames for a film that always shows the work from the beginning. */
export class PlaybackTool {
  #folder: string | undefined;
  #count = 0;
  /** The numbers of the existing frames. */
  #frames: readonly number[] = [];
  #isOn = false;
  readonly #state: EngineState;

  constructor(state: EngineState) {
    this.#state = state;
    state.capture = (doc) => this.#capture(doc);
  }

  /** Continues after the frames that are already there. */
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

  /** Passes on only the changes, because the next stroke may begin at any moment. */
  #capture({ width, height, display }: OpenDocument): void {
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
    this.#state.pictures.tools.frames
      .write(display.takeForFilm(level), size, path)
      .then(async () => {
        this.#state.emit({ type: 'compositionFrameReady', data: { queuedFrames: count } });
        for (const frame of surplus) await removeFile(pathOf(frame));
      })
      .catch((error: unknown) => console.warn('[作品回放]', path, error));
  }
}
