import * as v from 'valibot';
import { StorageBox } from '../../../core/storage.ts';

/* Comments that the service doesn't have yet. They stay on the device until it does, or until they are deleted. */

const box = new StorageBox('unsent_comments');

const schema = v.object({
  id: v.number(),
  content: v.string(),
  /** Addresses, and paths of files of the tab that has written it. */
  images: v.array(v.string()),
  parentId: v.number(),
  replyTo: v.nullish(v.object({ commentId: v.number(), userId: v.number(), name: v.string() }), null),
  requestId: v.string(),
});

export type UnsentComment = Readonly<v.InferOutput<typeof schema>>;

const prefixOf = (userId: number, workId: number) => `${userId}/${workId}/`;

export async function keepUnsent(userId: number, workId: number, comment: UnsentComment): Promise<void> {
  await box.put(`${prefixOf(userId, workId)}${comment.id}`, comment);
}

export async function forgetUnsent(userId: number, workId: number, id: number): Promise<void> {
  await box.delete(`${prefixOf(userId, workId)}${id}`);
}

export async function readUnsent(userId: number, workId: number): Promise<readonly UnsentComment[]> {
  const prefix = prefixOf(userId, workId);
  const records = await box.entries();
  return records.flatMap(([key, value]) => {
    const read = v.safeParse(schema, value);
    return key.startsWith(prefix) && read.success ? [read.output] : [];
  });
}
