import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join as joinPath } from 'node:path';
import { expect, test } from 'vitest';
import { keyOf, testCommunity } from '../scripts/testCommunity.ts';

const { join, service, dataFolder } = testCommunity();

const day = 86_400_000;
const resized = '?x-oss-process=image/resize,w_360/quality,q_80/format,webp';
const statusOf = async (url: string) => (await fetch(url)).status;
const pathOf = (url: string) => joinPath(dataFolder, 'uploads', keyOf(url));
const imageBlock = (imageUrl: string, id = 1) => ({ type: 2, sort: id, id, imageUrl });

/** Makes all files look older, then deletes the unused ones. */
async function pass(time: number): Promise<void> {
  const { store, uploads } = service();
  store.run('update file_uses set ends_at = ends_at - ?', time);
  await uploads.cleaner.clean();
}

test('the files of deleted works, roles and comments can be used again for a week', async () => {
  const [member] = await join(1);
  const [only, shared, drawn] = [await member.picture(), await member.picture(), await member.picture()];
  const avatar = await member.picture('roles');
  const first = await member.publish({ contentBlocks: [imageBlock(only), imageBlock(shared, 2)] });
  const second = await member.publish({ contentBlocks: [imageBlock(shared)] });
  const comment = await member.post('/comments', { workId: second, content: '', imageUrls: [drawn] });
  const role = await member.createRole({ avatarObjectKey: keyOf(avatar) });
  const all = [only, only + resized, shared, drawn, avatar];
  expect(await Promise.all(all.map(statusOf))).toEqual([200, 200, 200, 200, 200]);
  await pass(30 * day);
  await member.post(`/works/${first}/delete-own`);
  await member.post(`/comments/${String(comment.id)}/delete`);
  await member.post(`/roles/${role}/remove-owner`);
  // The work itself is deleted in the background.
  await expect.poll(() => service().store.get('select 1 from works where id = ?', first)).toBeUndefined();
  await pass(6 * day);
  expect(await Promise.all(all.map(statusOf))).toEqual([200, 200, 200, 200, 200]);
  await member.publish({ contentBlocks: [imageBlock(drawn)] });
  await pass(2 * day);
  expect(await Promise.all(all.map(statusOf))).toEqual([404, 404, 200, 200, 404]);
});

test('everything in use survives the cleaning, and so does a recent upload', async () => {
  const [member] = await join(1);
  const files: string[] = [];
  const upload = async (kind?: string) => {
    files.push(await member.picture(kind));
    return files.at(-1)!;
  };
  const work = await member.publish({
    contentBlocks: [imageBlock(await upload()), imageBlock(await upload(), 2)],
  });
  await member.post('/comments', { workId: work, content: '', imageUrls: [await upload('comments')] });
  await member.createRole({
    avatarObjectKey: keyOf(await upload('roles')),
    media: [{ objectKey: keyOf(await upload('roles')), mediaType: 'image', source: 'upload', sortOrder: 0 }],
  });
  await member.post('/reports', {
    targetId: work,
    targetType: 1,
    reason: '其他',
    images: [await upload('reports')],
  });
  await member.post('/feedback/submit', {
    categoryCodes: [],
    content: '好',
    images: [await upload('feedback')],
  });
  await member.call('/users/profile', { avatar: await upload() });
  await member.call('/users/profile-background', { profileBackground: keyOf(await upload()) });
  const { store, uploads } = service();
  store.run("insert into banners (title, cover) values ('', ?)", keyOf(await upload()));
  store.run(
    `insert into notifications (user_id, actor_id, type, target_type, target_id, work_id, comment_id, notice)
       values (1, 0, 6, 1, 0, 0, 0, json_object('imageUrl', ?))`,
    await upload(),
  );
  const unused = await member.picture();
  const ofOtherDatabase = joinPath(dataFolder, `uploads/works/1234567/${'0'.repeat(32)}.png`);
  mkdirSync(dirname(ofOtherDatabase));
  writeFileSync(ofOtherDatabase, 'picture');
  const damaged = joinPath(dataFolder, 'zenvo.db.damaged');
  writeFileSync(damaged, '');
  await uploads.cleaner.addUnknown();
  await pass(30 * day);
  expect(await statusOf(unused)).toBe(200);
  rmSync(damaged);
  const draft = await member.picture();
  await pass(0);
  expect(await Promise.all(files.map(statusOf))).toEqual(files.map(() => 200));
  expect([await statusOf(unused), await statusOf(draft)]).toEqual([404, 200]);
  expect(existsSync(ofOtherDatabase)).toBe(true);
});

test('a work isn’t published with a picture that is deleted meanwhile', async () => {
  const [member] = await join(1);
  const [old, other] = [await member.picture(), await member.picture()];
  const many = Array.from({ length: 50 }, (_, index) => imageBlock(other, index + 2));
  const work = await member.work({ contentBlocks: [...many, imageBlock(old)] });
  const [answer] = await Promise.all([member.ask('/community/works/publish', work), pass(8 * day)]);
  expect(answer.code === 0).toBe((await statusOf(old)) === 200);
});

test('files that the database doesn’t know are kept for a week, unless something shows them', async () => {
  const [member] = await join(1);
  const [unused, used] = [await member.picture(), await member.picture()];
  await member.publish({ contentBlocks: [imageBlock(used)] });
  const interrupted = `${pathOf(used)}.0123abcd`;
  writeFileSync(interrupted, 'half');
  const files = [unused, used].map(pathOf).concat(interrupted);
  const { store, uploads } = service();
  store.run("delete from file_uses where place = 'uploads'");
  await uploads.cleaner.addUnknown();
  await pass(6 * day);
  expect(files.map(existsSync)).toEqual([true, true, true]);
  await pass(2 * day);
  expect(files.map(existsSync)).toEqual([false, true, false]);
});

test('a person’s AI pictures are kept for a day, and the oldest make room for new ones', async () => {
  const [member] = await join(1);
  const paths: string[] = [];
  const add = async (megabytes: number) => {
    const png = Buffer.alloc(megabytes * 1024 ** 2);
    paths.push(pathOf(`/uploads/${await service().uploads.saveAiPicture(member.id, png)}`));
    await pass(1000);
  };
  await add(60);
  await add(60);
  await add(30);
  expect(paths.map(existsSync)).toEqual([false, true, true]);
  await pass(day);
  expect(paths.map(existsSync)).toEqual([false, false, false]);
});
