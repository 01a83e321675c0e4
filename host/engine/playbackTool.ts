import { fileName, listFolder, removeFile } from '../../src/core/files.ts';
import { frameName, frameNumber, maxFrames } from '../../src/core/pixels/filmFrame.ts';
import { wait } from '../../src/core/wait.ts';
import type { EngineDocument } from './engineDocument.ts';
import type { EngineState } from './engineState.ts';

/** The maximum for a frame's longer side. */
const frameSide = 1280;
/** Lets the layers be saved first, since the tab can close at any moment. */
const frameDelayMs = 200;

/**
 * Whether to keep a frame when there were `count`: at first all, later every second one, then every fourth, and so on.
 */
export function staysInFilm(frame: number, count: number): boolean {
  return frame === count || frame % 2 ** Math.max(0, Math.ceil(Math.log2(count / maxFrames))) === 0;
}

/** Records frames for a film that always shows the work from the beginning, but no steps that were undone. */
export class PlaybackTool {
  #folder: string | undefined;
  /** The number of frames before the open document added its own. */
  #oldCount = 0;
  /** The numbers of the existing frames. */
  #frames: readonly number[] = [];
  #isOn = false;
  /** Files are written and removed in order, since numbers are used again after an undo. */
  #filing: Promise<void> = Promise.resolve();
  readonly #state: EngineState;

  constructor(state: EngineState) {
    this.#state = state;
    state.capture = (doc, isUndo) => this.#capture(doc, isUndo);
  }

  /** Continues after the frames that are already there. */
  async setFolder(path: string): Promise<void> {
    const files = await listFolder(`${path}/frames`);
    this.#frames = files.map((file) => frameNumber(fileName(file.path)) ?? 0);
    this.#folder = path;
    this.#oldCount = this.#frames.reduce((a, b) => Math.max(a, b), 0) - this.#newCount;
  }

  setEnabled(isEnabled: boolean): void {
    this.#isOn = isEnabled;
  }

  get #newCount(): number {
    return this.#state.openDoc?.artwork.frameCount ?? 0;
  }

  frameCount(): number {
    return this.#oldCount + this.#newCount;
  }

  #capture({ width, height, display, artwork }: EngineDocument, isUndo = false): void {
    if (!this.#isOn || this.#folder === undefined) return;
    if (!isUndo) artwork.frameCount += 1;
    const count = this.frameCount();
    const folder = `${this.#folder}/frames`;
    const pathOf = (frame: number) => `${folder}/${frameName(frame)}`;
    const old = this.#frames;
    // After an undo, the film ends with an earlier frame.
    const isThere = isUndo && (count === 0 || old.includes(count));
    const frames = isThere ? old : [...old, count];
    this.#frames = frames.filter((frame) => frame <= count && staysInFilm(frame, count));
    const surplus = old.filter((frame) => !this.#frames.includes(frame));
    const level = Math.max(0, Math.ceil(Math.log2(Math.max(width, height) / frameSide)));
    const size = { width: Math.ceil(width / 2 ** level), height: Math.ceil(height / 2 ** level) };
    // Passes on only the changes, because the next stroke may begin at any moment.
    const changes = isThere ? undefined : display.takeForFilm(level);
    const due = performance.now() + frameDelayMs;
    this.#filing = this.#filing
      .then(async () => {
        await wait(due - performance.now());
        if (changes) await this.#state.pictures.tools.frames.write(changes, size, pathOf(count));
        this.#state.emit({ type: 'compositionFrameReady', data: { queuedFrames: count } });
        for (const frame of surplus) await removeFile(pathOf(frame));
      })
      .catch((error: unknown) => console.warn('[作品回放]', pathOf(count), error));
  }
}
