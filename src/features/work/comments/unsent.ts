import * as v from 'valibot';
import { isLocalFile, readFile } from '../../../core/files.ts';
import { asJsonMap } from '../../../core/json.ts';
import { Problem } from '../../../core/problem.ts';
import { StorageBox } from '../../../core/storage.ts';
import { dataOf, isLostFile, isNotFound, loadUntilAnswered } from '../../../data/repository.ts';
import { UploadService } from '../../../data/upload.ts';
import { packPictures, storedPicture, unpackPictures } from '../../../media/persistedForm.ts';
import { CommentRepository } from './comments.ts';

const box = new StorageBox('unsent_comments');

const schema = v.object({
  id: v.number(),
  content: v.string(),
  images: v.array(storedPicture),
  parentId: v.number(),
  replyTo: v.nullish(v.object({ commentId: v.number(), userId: v.number(), name: v.string() }), null),
  requestId: v.string(),
  /**
   * "waiting" comments go on by themselves, and "refused" ones after a tap. "withdrawn" ones were deleted here, but the
   * service may have them.
   */
  state: v.optional(v.picklist(['waiting', 'refused', 'withdrawn']), 'refused'),
});

export interface UnsentComment extends Readonly<Omit<v.InferOutput<typeof schema>, 'images'>> {
  /** URLs and file paths. */
  readonly images: readonly string[];
}

/** One user's comments on a work that the service doesn't have yet, stored on this device. */
export class UnsentComments {
  readonly #userId: number;
  readonly #workId: number;
  readonly #comments = new Map<number, UnsentComment>();
  /** The addresses of uploaded pictures, by their files. */
  readonly #uploaded = new Map<string, string>();

  constructor(userId: number, workId: number) {
    this.#userId = userId;
    this.#workId = workId;
  }

  #keyOf(id: number): string {
    return `${this.#userId}/${this.#workId}/${id}`;
  }

  get(id: number): UnsentComment | undefined {
    return this.#comments.get(id);
  }

  /** Resolves to the comments left over from earlier sessions. */
  async restore(): Promise<readonly UnsentComment[]> {
    const records = await this.#records();
    const left = records.flatMap(([key, comment]) => {
      const isHere = key === this.#keyOf(comment.id) && !this.#comments.has(comment.id);
      return isHere && comment.state !== 'withdrawn' ? [comment] : [];
    });
    const restored = await Promise.all(
      left.map(async (comment) => ({ ...comment, images: await unpackPictures(comment.images) })),
    );
    for (const comment of restored) this.#comments.set(comment.id, comment);
    return restored;
  }

  /** Sends a comment. Resolves to the id given by the service. `onProgress` gets 0 to 1. */
  async send(comment: UnsentComment, onProgress: (progress: number) => void): Promise<number> {
    const { id, content, parentId, replyTo, requestId } = comment;
    await this.#keep({ ...comment, state: 'waiting' });
    const create = async () => {
      const imageUrls = await this.#upload(comment.images, onProgress);
      const created = await CommentRepository.createComment({
        workId: this.#workId,
        content,
        requestId,
        ...(imageUrls.length > 0 && { imageUrls }),
        ...(parentId !== 0 && { parentId }),
        ...(replyTo && { replyToUserId: replyTo.userId, replyToCommentId: replyTo.commentId }),
      });
      return dataOf(created);
    };
    const sentId = await create().catch((error: unknown) => {
      if (!isLostFile(error)) throw error;
      this.#uploaded.clear();
      return create();
    });
    if (!this.#comments.has(id)) {
      // Not every service understands `withdrawComment`.
      await CommentRepository.deleteComment(sentId);
      throw new Problem();
    }
    await this.forget(id);
    return sentId;
  }

  /** Doesn't send a comment again after a restart. */
  async refuse(id: number): Promise<void> {
    const comment = this.#comments.get(id);
    if (comment) await this.#keep({ ...comment, state: 'refused' });
  }

  async #keep(comment: UnsentComment): Promise<void> {
    this.#comments.set(comment.id, comment);
    // Sending must work on a full device, too.
    await packPictures(comment.images)
      .then((images) => box.put(this.#keyOf(comment.id), { ...comment, images }))
      .catch(() => undefined);
  }

  async forget(id: number): Promise<void> {
    this.#comments.delete(id);
    await box.delete(this.#keyOf(id)).catch(() => undefined);
  }

  /** Deletes a comment that may have reached the service, or may still be on its way. Resolves when the service knows. */
  async withdraw(id: number): Promise<void> {
    const comment = this.#comments.get(id);
    if (!comment) return;
    this.#comments.delete(id);
    const key = this.#keyOf(id);
    await box.put(key, { ...comment, images: [], state: 'withdrawn' }).catch(() => undefined);
    await this.#tellWithdrawn(key, comment.requestId);
  }

  async isWithdrawnInOtherTab(id: number): Promise<boolean> {
    const stored = asJsonMap(await box.get(this.#keyOf(id)).catch(() => undefined));
    return stored?.state === 'withdrawn';
  }

  /** Tells the service what earlier sessions couldn't, also for other works. Resolves to whether there was anything. */
  async finishWithdrawals(): Promise<boolean> {
    const withdrawn = (await this.#records()).filter(([, { state }]) => state === 'withdrawn');
    await Promise.all(withdrawn.map(([key, { requestId }]) => this.#tellWithdrawn(key, requestId)));
    return withdrawn.length > 0;
  }

  /** Of this user, on all works. */
  async #records() {
    const records = await box.entries().catch(() => []);
    return records.flatMap(([key, value]) => {
      const read = v.safeParse(schema, value);
      return key.startsWith(`${this.#userId}/`) && read.success ? [[key, read.output] as const] : [];
    });
  }

  async #tellWithdrawn(key: string, requestId: string): Promise<void> {
    const answer = await loadUntilAnswered(() => CommentRepository.withdrawComment(requestId));
    if (answer?.success || isNotFound(answer)) await box.delete(key).catch(() => undefined);
  }

  /** Resolves to the pictures' addresses. A retry uploads only the missing ones. */
  async #upload(
    images: readonly string[],
    onProgress: (progress: number) => void,
  ): Promise<readonly string[]> {
    for (const [index, image] of images.entries()) {
      if (!isLocalFile(image) || this.#uploaded.has(image)) continue;
      const file = await readFile(image);
      if (!file) throw new Problem('图片已失效，请删除后重新选择');
      const { fileUrl } = await UploadService.uploadCommentImage(file, (share) =>
        onProgress((index + share) / images.length),
      );
      this.#uploaded.set(image, fileUrl);
    }
    return images.map((image) => this.#uploaded.get(image) ?? image);
  }
}

/** Finishes what earlier sessions couldn't, whether or not the user opens a work. */
export const finishWithdrawalsOf = (userId: number) => new UnsentComments(userId, 0).finishWithdrawals();
