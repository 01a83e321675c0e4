import * as v from 'valibot';
import { isLocalFile, readFile } from '../../../core/files.ts';
import { Problem } from '../../../core/problem.ts';
import { StorageBox } from '../../../core/storage.ts';
import { dataOf, isLostFile } from '../../../data/repository.ts';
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
});

export interface UnsentComment extends Readonly<Omit<v.InferOutput<typeof schema>, 'images'>> {
  /** URLs and file paths. */
  readonly images: readonly string[];
}

/** One user's comments on a work that the service doesn't have yet, stored on this device. */
export class UnsentComments {
  readonly #workId: number;
  readonly #prefix: string;
  readonly #comments = new Map<number, UnsentComment>();
  /** The addresses of uploaded pictures, by their files. */
  readonly #uploaded = new Map<string, string>();

  constructor(userId: number, workId: number) {
    this.#workId = workId;
    this.#prefix = `${userId}/${workId}/`;
  }

  get(id: number): UnsentComment | undefined {
    return this.#comments.get(id);
  }

  /** Resolves to the comments left over from earlier sessions. */
  async restore(): Promise<readonly UnsentComment[]> {
    const records = await box.entries().catch(() => []);
    const found = records.flatMap(([key, value]) => {
      const read = v.safeParse(schema, value);
      return key.startsWith(this.#prefix) && read.success ? [read.output] : [];
    });
    const left = found.filter(({ id }) => !this.#comments.has(id));
    const restored = await Promise.all(
      left.map(async (comment) => ({ ...comment, images: await unpackPictures(comment.images) })),
    );
    for (const comment of restored) this.#comments.set(comment.id, comment);
    return restored;
  }

  /** Sends a comment. Resolves to the id given by the service. `onProgress` gets 0 to 1. */
  async send(comment: UnsentComment, onProgress: (progress: number) => void): Promise<number> {
    const { id, content, parentId, replyTo, requestId } = comment;
    this.#comments.set(id, comment);
    // Sending must work on a full device, too.
    await packPictures(comment.images)
      .then((images) => box.put(`${this.#prefix}${id}`, { ...comment, images }))
      .catch(() => undefined);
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
    await this.forget(id).catch(() => undefined);
    return sentId;
  }

  async forget(id: number): Promise<void> {
    this.#comments.delete(id);
    await box.delete(`${this.#prefix}${id}`);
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
