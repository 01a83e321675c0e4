import { existsSync, mkdirSync, readdirSync, rmSync, truncateSync, utimesSync, writeFileSync } from 'node:fs';
import { dirname, join as joinPath } from 'node:path';
import { expect, test } from 'vitest';
import { keyOf, testCommunity, type Member } from '../scripts/testCommunity.ts';

const { join, service, dataFolder } = testCommunity();

const day = 86_400_000;
const resized = '?x-oss-process=image/resize,w_360/quality,q_80/format,webp';
const statusOf = async (url: string) => (await fetch(url)).status;
const pathOf = (url: string) => joinPath(dataFolder, 'uploads', keyOf(url));
const imageBlock = (imageUrl: string, id = 1) => ({ type: 2, sort: id, id, imageUrl });

/** Makes all files look this old. */
function age(time: number): void {
  const date = new Date(Date.now() - time);
  for (const entry of readdirSync(dataFolder, { recursive: true, withFileTypes: true })) {
    if (entry.isFile()) utimesSync(joinPath(entry.parentPath, entry.name), date, date);
  }
}

test('the files of deleted works, roles and comments are gone at once, unless something else shows them', async () => {
  const [member, other] = await join(2);
  const [only, shared, drawn] = [await member.picture(), await member.picture(), await member.picture()];
  const avatar = await member.picture('roles');
  const first = await member.publish({ contentBlocks: [imageBlock(only), imageBlock(shared, 2)] });
  const second = await member.publish({ contentBlocks: [imageBlock(shared)] });
  const comment = await member.post('/comments', { workId: second, content: '', imageUrls: [drawn] });
  const role = await member.createRole({ avatarObjectKey: keyOf(avatar) });
  const all = [only, only + resized, shared, drawn, avatar];
  expect(await Promise.all(all.map(statusOf))).toEqual([200, 200, 200, 200, 200]);
  await member.post(`/works/${first}/delete-own`);
  // Repeated by somebody else.
  await other.post(`/works/${first}/delete-own`);
  await member.post(`/comments/${String(comment.id)}/delete`);
  await member.post(`/roles/${role}/remove-owner`);
  expect(await Promise.all(all.map(statusOf))).toEqual([404, 404, 200, 404, 404]);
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
  age(30 * day);
  const draft = await member.picture();
  const damaged = joinPath(dataFolder, 'zenvo.db.damaged');
  writeFileSync(damaged, '');
  await uploads.cleaner.clean();
  expect(await statusOf(unused)).toBe(200);
  rmSync(damaged);
  await uploads.cleaner.clean();
  expect(await Promise.all(files.map(statusOf))).toEqual(files.map(() => 200));
  expect([await statusOf(unused), await statusOf(draft)]).toEqual([404, 200]);
  expect(existsSync(ofOtherDatabase)).toBe(true);
});

test('a work isn’t published with a picture that goes with another work meanwhile', async () => {
  const [member] = await join(1);
  const [shared, other] = [await member.picture(), await member.picture()];
  const old = await member.publish({ contentBlocks: [imageBlock(shared)] });
  const many = Array.from({ length: 50 }, (_, index) => imageBlock(other, index + 2));
  const work = await member.work({ contentBlocks: [...many, imageBlock(shared)] });
  const [answer] = await Promise.all([
    member.ask('/community/works/publish', work),
    member.post(`/works/${old}/delete-own`),
  ]);
  expect(answer.code === 0).toBe((await statusOf(shared)) === 200);
});

test('interrupted uploads and old AI pictures are removed', async () => {
  const [member] = await join(1);
  const [picture, ai] = [await member.picture(), await aiPicture(member)];
  const partial = `${pathOf(picture)}.0123abcd`;
  writeFileSync(partial, 'half');
  age(2 * day);
  writeFileSync(`${partial.slice(0, -1)}e`, 'on its way');
  await service().uploads.cleaner.clean();
  expect([partial, `${partial.slice(0, -1)}e`, pathOf(picture), pathOf(ai)].map(existsSync)).toEqual([
    false,
    true,
    true,
    false,
  ]);
});

test('the oldest AI pictures make room for new ones', async () => {
  const [member] = await join(1);
  const [oldest, older] = [await aiPicture(member), await aiPicture(member)];
  truncateSync(pathOf(oldest), 60 * 1024 ** 2);
  truncateSync(pathOf(older), 60 * 1024 ** 2);
  age(1000);
  utimesSync(pathOf(oldest), 0, 0);
  const newest = await aiPicture(member);
  expect([oldest, older, newest].map((url) => existsSync(pathOf(url)))).toEqual([false, true, true]);
});

async function aiPicture(member: Member): Promise<string> {
  const key = await service().uploads.saveAiPicture(member.id, Buffer.from('picture'));
  return `/uploads/${key}`;
}
