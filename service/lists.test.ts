import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { TestDevice } from '../scripts/testDevice.ts';
import { testControls } from '../scripts/testService.ts';
import { authorsOf, type Author } from './authors.ts';
import { readPage, type Page } from './paging.ts';
import { idOf, ok } from './reply.ts';
import { startServer, type RunningServer } from './server.ts';
import type { Family } from './service.ts';

const folder = mkdtempSync(join(tmpdir(), 'zenvo-lists-'));
let server: RunningServer;

interface Follow {
  readonly id: number;
  readonly followed_id: number;
}

/** One list sorted by age, one by a value that many rows share. */
const lists: Family = (service, { members, guests }) => {
  const { store } = service;
  members.get('/test/follows', (context) => {
    const { userId } = context.var;
    const page = readPage(context, { id: Infinity }, ({ id }, limit) =>
      store.all<Follow>(
        'select * from follows where follower_id = ? and id < ? order by id desc limit ?',
        userId,
        id,
        limit,
      ),
    );
    const authors = authorsOf(
      service,
      context,
      page.items.map((row) => row.followed_id),
      userId,
    );
    return ok(context, { ...page, items: page.items.map((row) => authors.get(row.followed_id)) });
  });
  guests.get('/test/people/:id{\\d+}', (context) => ok(context, idOf(context)));
  guests.get('/test/people/popular', (context) =>
    ok(
      context,
      readPage(context, { follower_count: Infinity, id: Infinity }, (after, limit) =>
        store.all<{ readonly id: number; readonly follower_count: number }>(
          `select id, follower_count from users where (follower_count, id) < (?, ?)
           order by follower_count desc, id desc limit ?`,
          after.follower_count,
          after.id,
          limit,
        ),
      ),
    ),
  );
};

beforeAll(async () => {
  server = await startServer({ port: 0, dataFolder: folder, families: [testControls, lists] });
});

afterAll(() => {
  server.close();
  rmSync(folder, { recursive: true });
});

const newDevice = () => new TestDevice(`http://localhost:${server.port}`);

async function readAll<Item>(device: TestDevice, path: string): Promise<readonly Item[][]> {
  const pages: Item[][] = [];
  for (let query = ''; ;) {
    const page = (await device.call(`${path}?limit=3${query}`)) as Page<Item>;
    pages.push([...page.items]);
    if (!page.nextCursor && !page.nextCursorToken) return pages;
    query = page.nextCursorToken ? `&cursorToken=${page.nextCursorToken}` : `&cursor=${page.nextCursor}`;
  }
}

test('pages follow each other without gaps or duplicates', async () => {
  const device = newDevice();
  const { id: viewer } = await device.signIn();
  const { store, users } = server.service;
  const people = Array.from({ length: 6 }, (_, index) => users.create(`第${index}位`).id);
  const follow = (from: number, to: number) =>
    store.run("insert into follows (follower_id, followed_id, created_at) values (?, ?, '')", from, to);
  for (const id of people) follow(viewer, id);
  follow(people[5]!, viewer);

  const followed = await readAll<Author>(device, '/test/follows');
  expect(followed.map((page) => page.length)).toEqual([3, 3]);
  expect(followed.flat().map(({ id }) => id)).toEqual(people.toReversed());
  expect(followed[0]!.map(({ followState }) => followState)).toEqual(['mutual', 'followed', 'followed']);

  const popular = (await readAll<{ id: number }>(newDevice(), '/test/people/popular')).flat();
  expect(popular).toHaveLength(7);
  expect(new Set(popular.map(({ id }) => id))).toEqual(new Set([viewer, ...people]));

  await users.end(people[0]!);
  expect(users.find(viewer)).toMatchObject({ following_count: 5, follower_count: 1 });
});

test('made-up cursors are refused, and guests are asked to sign in', async () => {
  const device = newDevice();
  const token = (place: unknown) => Buffer.from(JSON.stringify(place)).toString('base64url');
  for (const query of [
    'limit=0',
    'limit=all',
    'cursor=1.5',
    'cursor=9',
    'cursorToken=x',
    `cursorToken=${token([1])}`,
    `cursorToken=${token(['1', null])}`,
  ]) {
    expect(await device.call(`/test/people/popular?${query}`), query).toBe(400);
  }
  expect(await device.call('/test/follows')).toBe(401_000);
  expect(await device.call('/test/nothing')).toBe(404);
  expect(await device.call('/test/people/281474976710656')).toBe(281_474_976_710_656);
  expect(await device.call('/test/people/99999999999999999999')).toBe(404);
});
