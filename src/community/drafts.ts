import { currentUserIdProvider } from '../account/session/authController.ts';
import { PersistScheduler } from '../core/deferredWriter.ts';
import { AppEvent, AppEventBus } from '../core/events.ts';
import {
  copyFile,
  fileExtension,
  fileName,
  folders,
  isPlainName,
  joinPath,
  listFolder,
  randomHex6,
  removeFile,
} from '../core/files.ts';
import { asJsonMap, textOrEmpty, type JsonMap } from '../core/json.ts';
import { hold } from '../core/hold.ts';
import { AppLogger } from '../core/log.ts';
import { container } from '../core/state.ts';
import { StorageBox } from '../core/storage.ts';

/*
 * What people have begun on this device and not sent yet. While a draft is open, it has a working copy, which is written
 * with every change; what the person puts aside is the saved copy. Its files lie in a folder of its own, so that a draft
 * needs nothing that others can delete. One tab at a time has a draft open; what a tab has left behind is found by
 * `takeUnfinished`.
 */

/** In milliseconds after the last change. */
const writeDelay = 500;

interface Kind {
  /** Of the box with the saved copies, and of the one with the working copies. */
  readonly savedBox: string;
  readonly workingBox: string;
  /** Below the documents. */
  readonly folder: string;
  /** So many are kept; the oldest make room. */
  readonly most: number;
}

export interface SavedDraft {
  readonly id: string;
  readonly content: JsonMap;
  /** As ISO text. */
  readonly updatedAt: string;
}

/** The drafts of one kind; always those of whoever is signed in. */
export class Drafts {
  /** The list of saved drafts is another. */
  readonly changed = new AppEvent('DraftsChangedEvent');
  readonly #kind: Kind;

  constructor(kind: Kind) {
    this.#kind = kind;
  }

  /** The latest first. */
  async list(): Promise<readonly SavedDraft[]> {
    const entries = await this.#home().saved.entries();
    return entries
      .flatMap(([key, value]) => {
        const content = asJsonMap(value);
        return content ? [{ id: key, content, updatedAt: textOrEmpty(content.updatedAt) }] : [];
      })
      .toSorted((one, other) => (one.updatedAt < other.updatedAt ? 1 : -1));
  }

  /** What was saved under this id. */
  async read(id: string): Promise<JsonMap | undefined> {
    return asJsonMap(await this.#home().saved.get(id));
  }

  /**
   * Opens a new draft, or the one with this id; nothing where it is open already, here or in another tab, for longer
   * than the patience lasts, in milliseconds.
   */
  async open(id?: string, patience = 0): Promise<OpenDraft | undefined> {
    const home = this.#home();
    for (let time = Date.now(); ; time += 1) {
      const free = id ?? String(time);
      // Ids may come from outside, and name a folder that is deleted with all in it.
      if (!isPlainName(free)) throw new Error('This can be no id of a draft');
      const release = await hold(home.lockOf(free), patience);
      if (release) return new OpenDraft(home, free, release);
      if (id !== undefined) return undefined;
    }
  }

  /** Removes a draft with its files; false where it is open. */
  async delete(id: string): Promise<boolean> {
    // A list that is being loaded looks into each for a moment.
    const draft = await this.open(id, 500);
    await draft?.remove();
    return draft !== undefined;
  }

  /** Opens the drafts whose tab ended while they were open, the latest first, each with its working copy. */
  async takeUnfinished(): Promise<readonly (readonly [OpenDraft, JsonMap])[]> {
    const found: [OpenDraft, JsonMap][] = [];
    const home = this.#home();
    for (const [key] of await home.working.entries()) {
      const draft = await this.open(key);
      // Whoever had it open may have closed it since.
      const content = draft && (await draft.unfinished());
      if (content) found.push([draft, content]);
      else await draft?.close();
    }
    await this.#removeLostFolders(home);
    return found.toSorted(([, one], [, other]) =>
      textOrEmpty(one.updatedAt) < textOrEmpty(other.updatedAt) ? 1 : -1,
    );
  }

  /** A tab may end between the first file and the first record. */
  async #removeLostFolders(home: Home): Promise<void> {
    for (const { path } of await listFolder(home.folder)) {
      const key = fileName(path).replace('draft_', '');
      const draft = await this.open(key);
      const isLost = !(await home.saved.get(key)) && !(await home.working.get(key));
      await (isLost ? draft?.close() : draft?.leave());
    }
  }

  #home(): Home {
    const userId = container.read(currentUserIdProvider);
    if (userId === undefined) throw new Error('Drafts belong to whoever is signed in');
    const { savedBox, workingBox, folder, most } = this.#kind;
    return {
      saved: new StorageBox(`${savedBox}_${userId}`),
      working: new StorageBox(`${workingBox}_${userId}`),
      folder: joinPath(folders.documents, folder, `user_${userId}`),
      lockOf: (id) => `${savedBox} ${userId} ${id}`,
      most,
      tellChange: () => AppEventBus.fire(this.changed, undefined),
    };
  }
}

/** Where the drafts of one person lie. */
interface Home {
  readonly saved: StorageBox;
  readonly working: StorageBox;
  readonly folder: string;
  readonly lockOf: (id: string) => string;
  readonly most: number;
  readonly tellChange: () => void;
}

/** A draft that belongs to this tab until it is saved, removed or closed. */
export class OpenDraft {
  readonly id: string;
  readonly #home: Home;
  readonly #release: () => Promise<void>;
  readonly #writer: PersistScheduler;
  #content: JsonMap | undefined;

  constructor(home: Home, id: string, release: () => Promise<void>) {
    this.id = id;
    this.#home = home;
    this.#release = release;
    this.#writer = new PersistScheduler(`draft ${id}`, writeDelay, () =>
      home.working.put(this.id, this.#content && dated(this.#content)),
    );
  }

  get #folder(): string {
    return joinPath(this.#home.folder, `draft_${this.id}`);
  }

  /** What a tab has written in it and not put aside before it ended. */
  async unfinished(): Promise<JsonMap | undefined> {
    return asJsonMap(await this.#home.working.get(this.id));
  }

  /** Copies a file to the draft, and answers where it lies now. */
  async keepFile(path: string): Promise<string> {
    if (path.startsWith(`${this.#folder}/`)) return path;
    const name = `img_${Date.now()}_${randomHex6()}${fileExtension(path) || '.jpg'}`;
    const kept = joinPath(this.#folder, name);
    await copyFile(path, kept);
    return kept;
  }

  /** Writes the working copy, soon; nothing takes it away. */
  write(content: JsonMap | undefined): void {
    this.#content = content;
    this.#writer.markDirtyAndDebounce();
  }

  /** Settles when the working copy is written. */
  flush(): Promise<void> {
    return this.#writer.flush();
  }

  /** Puts the draft aside, with this content. */
  async save(content: JsonMap): Promise<void> {
    const { saved, most, tellChange } = this.#home;
    const before = asJsonMap(await saved.get(this.id));
    const now = dated(content);
    await saved.put(this.id, { ...now, id: this.id, createdAt: before?.createdAt ?? now.updatedAt });
    AppLogger.debug(`[DraftStorage] 草稿已保存, id=${this.id}`);
    if (!before) await this.#makeRoom(most);
    tellChange();
  }

  /** Drops the working copy, with its files: what was saved stays as it was. */
  async close(): Promise<void> {
    try {
      this.write(undefined);
      await this.#writer.flush();
      const saved = await this.#home.saved.get(this.id);
      if (saved === undefined) await removeFile(this.#folder);
      else await this.#removeUnused(JSON.stringify(saved));
    } finally {
      await this.#release();
    }
  }

  /** Lets go of the draft and leaves all as it is: it will be found at the next start. */
  async leave(): Promise<void> {
    await this.#writer.flush().finally(this.#release);
  }

  /** Removes all that there is of the draft. */
  async remove(): Promise<void> {
    await this.#home.saved.delete(this.id);
    AppLogger.debug(`[DraftStorage] 草稿已删除, id=${this.id}`);
    await this.close();
    this.#home.tellChange();
  }

  async #removeUnused(saved: string): Promise<void> {
    for (const { path } of await listFolder(this.#folder)) if (!saved.includes(path)) await removeFile(path);
  }

  async #makeRoom(most: number): Promise<void> {
    const { saved, folder } = this.#home;
    const entries = (await saved.entries()).filter(([key]) => key !== this.id);
    const byAge = entries.toSorted(([, one], [, other]) => (ageOf(one) < ageOf(other) ? -1 : 1));
    for (const [key] of byAge.slice(0, Math.max(0, entries.length + 1 - most))) {
      const release = await hold(this.#home.lockOf(key));
      // Somebody is writing in it.
      if (!release) continue;
      AppLogger.debug(`[DraftStorage] 超出上限，自动删除旧草稿: id=${key}`);
      await saved.delete(key);
      await removeFile(joinPath(folder, `draft_${key}`));
      await release();
    }
  }
}

const dated = (content: JsonMap) => ({ ...content, updatedAt: new Date().toISOString() });
const ageOf = (value: unknown) => textOrEmpty(asJsonMap(value)?.updatedAt);
