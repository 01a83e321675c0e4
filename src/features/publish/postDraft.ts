import type { OpenDraft } from '../../community/drafts.ts';
import {
  DraftStorage,
  hasDraftContent,
  isImage,
  readDraftPayload,
  toDraftPayload,
  type Post,
} from '../../community/works/post.ts';
import { isLocalFile } from '../../core/files.ts';
import { Refusal } from '../../ui/submit.ts';
import { download } from './pictures.ts';

/** The draft of the post in the editor, from its opening until it is dropped, left or handed on. */
export class PostDraft {
  #draft: OpenDraft | undefined;
  /** It is among the person's drafts. */
  #isSaved = false;
  #hasChanged = false;
  /** The editor has ended. */
  #isOver = false;

  get isOpen(): boolean {
    return this.#draft !== undefined;
  }

  /** By which the person finds it; nothing before they have put it aside. */
  get savedId(): string | undefined {
    return this.#isSaved ? this.#draft?.id : undefined;
  }

  /** Opens a new one. */
  async begin(): Promise<void> {
    await this.#take(await DraftStorage.open(), { isSaved: false, hasChanged: false });
  }

  /** Opens one that was saved, and answers the post as it was left. */
  async resume(id: string): Promise<Post> {
    const saved = await DraftStorage.read(id);
    if (!saved) throw new Refusal('草稿已不存在');
    const draft = await DraftStorage.open(id);
    const unfinished = await draft?.unfinished();
    const post = readDraftPayload(unfinished ?? saved);
    await this.#take(draft, { isSaved: true, hasChanged: unfinished !== undefined });
    return post;
  }

  async #take(
    draft: OpenDraft | undefined,
    { isSaved, hasChanged }: { isSaved: boolean; hasChanged: boolean },
  ): Promise<void> {
    if (this.#isOver || !draft) {
      await draft?.leave();
      throw new Refusal('这篇草稿正在别处编辑或发布，请稍后再打开');
    }
    this.#draft = draft;
    this.#isSaved = isSaved;
    this.#hasChanged = hasChanged;
  }

  /** Copies a file to the draft, so that nothing can take it away, and answers where it lies now. */
  keepFile(path: string): Promise<string> {
    if (!this.#draft) throw new Error('The draft is not open');
    return this.#draft.keepFile(path);
  }

  /** Has the post outlive this tab as it now is; `isByPerson` where the person has had a hand in it. */
  write(post: Post, isByPerson: boolean): void {
    this.#hasChanged ||= isByPerson;
    this.#draft?.write(hasDraftContent(post) ? toDraftPayload(post) : undefined);
  }

  /** Settles when all that was written is on the device. */
  async flush(): Promise<void> {
    await this.#draft?.flush();
  }

  /** Whether leaving the post now would lose something. */
  isMissing(post: Post): boolean {
    const isNew = !this.#isSaved && post.editingWorkId === undefined;
    return (this.#hasChanged || isNew) && hasDraftContent(post);
  }

  /** Puts the post among the person's drafts. Remote pictures come along where they can be had. */
  async save(post: Post): Promise<void> {
    const draft = this.#draft!;
    const blocks = await Promise.all(
      post.blocks.map(async (block) =>
        isImage(block) && !isLocalFile(block.imagePath)
          ? { ...block, imagePath: await download(block.imagePath, draft) }
          : block,
      ),
    );
    await draft.save(toDraftPayload({ ...post, blocks }));
    this.#isSaved = true;
  }

  /** What isn't saved goes; another one can be opened. */
  async drop(): Promise<void> {
    const draft = this.#draft;
    this.#draft = undefined;
    await draft?.close();
  }

  /** Ends it without a word of the person, who finds it as it is. Answers whether there is something to find. */
  async leave(): Promise<boolean> {
    this.#isOver = true;
    const draft = this.#draft;
    await draft?.leave();
    return draft !== undefined;
  }

  /** Gives it to whoever takes care of it from now on. */
  async handOn(take: (draft: OpenDraft) => Promise<void>): Promise<void> {
    await take(this.#draft!);
    this.#draft = undefined;
  }
}
