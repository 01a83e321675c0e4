import { expect, test, vi } from 'vitest';
import { signInNewPerson } from '../../../account/testPerson.ts';
import { nextRevision } from '../../../community/revisions.ts';
import { interactionControllerProvider } from '../../../community/works/interactions.ts';
import { publishTestWork } from '../../../community/works/testWork.ts';
import { removeFile, writeFile } from '../../../core/files.ts';
import { container } from '../../../core/state.ts';
import { breakRequests } from '../../../data/testService.ts';
import { commentListControllerProvider } from './commentList.ts';
import { CommentRepository } from './comments.ts';
import { UnsentComments } from './unsent.ts';

async function picture(): Promise<Blob> {
  const canvas = new OffscreenCanvas(30, 40);
  canvas.getContext('2d')!.fillRect(0, 0, 30, 40);
  return canvas.convertToBlob();
}

test('a comment shows at once and stays on the device until the service has it', async () => {
  await signInNewPerson();
  const workId = await publishTestWork();
  const work = { id: workId, liked: false, likeCount: 0, collected: false, collectCount: 0, commentCount: 0 };
  const interactions = container.controller(interactionControllerProvider);
  interactions.seedFromWorks([work], nextRevision());
  const provider = commentListControllerProvider(workId);
  const stop = container.listen(provider, () => undefined);
  const comments = container.controller(provider);
  const shown = () =>
    container
      .read(provider)
      .items.map(({ content, status, replyCount, replies }) => [
        content,
        status,
        replyCount,
        replies.map((reply) => `${reply.content} ${reply.status}`),
      ]);
  const counted = () => container.read(interactionControllerProvider).get(workId)?.commentCount;
  await expect.poll(() => container.read(provider).isLoading).toBe(false);

  await writeFile('/temporary/comment.png', await picture());
  const sent = comments.send({ content: '好看', images: ['/temporary/comment.png'], parentId: 0 });
  expect([shown(), counted()]).toEqual([[['好看', 'sending', 0, []]], 1]);
  expect(await sent).toBe(true);
  const first = container.read(provider).items[0]!;

  breakRequests('POST', /\/comments$/, false);
  const replyTo = { commentId: first.id, userId: first.userId, name: '我' };
  expect(await comments.send({ content: '断线', images: [], parentId: first.id, replyTo })).toBe(false);
  expect(await comments.send({ content: '也断线', images: [], parentId: 0 })).toBe(false);
  vi.unstubAllGlobals();
  expect(counted()).toBe(1);

  // Like a reload: only what is stored on the device is left.
  container.invalidate(provider);
  const unsent = [
    ['也断线', 'failed', 0, []],
    ['好看', 'success', 1, ['断线 failed']],
  ];
  await expect.poll(shown).toEqual(unsent);
  // One did reach the service; only the answer was lost.
  const [lost] = (await new UnsentComments(first.userId, workId).restore()).filter(
    ({ parentId }) => parentId === first.id,
  );
  const { requestId } = lost!;
  await CommentRepository.createComment({ workId, content: '断线', parentId: first.id, requestId });
  interactions.seedFromWorks([{ ...work, commentCount: 2 }], nextRevision(), { isDetail: true });
  container.invalidate(provider);
  await expect.poll(() => shown()[1]).toEqual(['好看', 'success', 2, ['断线 success', '断线 failed']]);
  const again = container.controller(provider);
  const [top, thread] = container.read(provider).items;
  expect(await again.resend(thread!.replies[1]!)).toBe(true);
  expect(await again.delete(top!)).toBe(true);
  expect([shown(), counted()]).toEqual([[['好看', 'success', 1, ['断线 success']]], 2]);

  await again.toggleLike(container.read(provider).items[0]!, true);
  container.invalidate(provider);
  await expect
    .poll(() => container.read(provider).items[0])
    .toMatchObject({
      content: '好看',
      liked: true,
      likeCount: 1,
      likedByAuthor: true,
      imageUrls: [expect.stringMatching(/^http/)],
      replies: [{ content: '断线' }],
    });
  // Comments with replies stay as placeholders.
  expect(await container.controller(provider).delete(container.read(provider).items[0]!)).toBe(true);
  expect([shown(), counted()]).toEqual([[['', 'success', 1, ['断线 success']]], 1]);
  stop();
});

test('a failed comment can be sent after a restart, with its pictures', async () => {
  await signInNewPerson();
  const provider = commentListControllerProvider(await publishTestWork());
  const stop = container.listen(provider, () => undefined);
  await writeFile('/temporary/comment.png', await picture());
  breakRequests('POST', /\/comments$/, false);
  const draft = { content: '断线', images: ['/temporary/comment.png'], parentId: 0 };
  expect(await container.controller(provider).send(draft)).toBe(false);
  expect(await container.controller(provider).resend(container.read(provider).items[0]!)).toBe(false);
  vi.unstubAllGlobals();
  // Like a restart.
  await removeFile('/temporary/comment.png');
  container.invalidate(provider);
  // The picture itself is kept, since the service deletes unused uploads after a week.
  await expect
    .poll(() => container.read(provider).items)
    .toMatchObject([{ status: 'failed', imageUrls: [expect.stringMatching(/^\//)] }]);
  expect(await container.controller(provider).resend(container.read(provider).items[0]!)).toBe(true);
  container.invalidate(provider);
  await expect
    .poll(() => container.read(provider).items)
    .toMatchObject([{ content: '断线', status: 'success', imageUrls: [expect.stringMatching(/^http/)] }]);
  stop();
});
