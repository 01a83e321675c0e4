import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { request } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { Worker } from 'node:worker_threads';
import sharp from 'sharp';
import { TestDevice } from '../testDevice.ts';
import { slowJpeg } from './hostilePictures.ts';
import { runService, signInByApi } from './pages.ts';

const longText = (length: number) =>
  Array.from({ length }, () => String.fromCodePoint(0x4e00 + Math.floor(Math.random() * 20_000))).join('');

const atOnce = <T>(count: number, action: (index: number) => Promise<T>) =>
  Promise.all(Array.from({ length: count }, (_, index) => action(index)));

const smallPicture = sharp({ create: { width: 60, height: 80, channels: 3, background: '#fc8' } })
  .png()
  .toBuffer();
const upload = async (author: TestDevice, kind = 'works') =>
  author.upload(kind, 'image/png', await smallPicture);

const workOf = (imageUrl: string, text: string, changes: object = {}) => ({
  title: '晚风',
  contentBlocks: [
    { type: 2, sort: 0, id: 1, imageUrl },
    { type: 1, sort: 1, id: 2, text },
  ],
  tags: Array.from({ length: 100 }, () => ({ name: longText(10) })),
  visibility: 1,
  aiUsed: false,
  originalityType: 1,
  allowAiTraining: false,
  allowDownload: true,
  downloadWatermark: true,
  sourceDeclared: false,
  ...changes,
});

async function publish(author: TestDevice, work: object): Promise<number> {
  return ((await author.call('/community/works/publish', work)) as { readonly id: number }).id;
}

/** Sends requests on new connections, and disconnects without having read the answers. Bodies may lack their end. */
async function flood(sender: TestDevice, count: number, path: string, body = '', missingBytes = 0) {
  const headers = {
    'X-Device-Id': sender.deviceId,
    Authorization: `Bearer ${sender.tokens?.accessToken}`,
    'Content-Length': Buffer.byteLength(body) + missingBytes,
  };
  const requests = Array.from({ length: count }, () => {
    const method = body ? 'POST' : 'GET';
    const sent = request(`${sender.origin}/api/v1${path}`, { agent: false, method, headers });
    sent.on('error', () => {}).write(body);
    if (missingBytes === 0) sent.end();
    return sent;
  });
  await setTimeout(10_000);
  for (const sent of requests) sent.destroy();
}

type Attack = (attacker: TestDevice, guest: TestDevice) => Promise<unknown>;

/** Each has an account of its own. */
const attacks: Readonly<Record<string, Attack>> = {
  'nobody attacks': () => setTimeout(2000),
  'posts name one picture 200 times, and their sender disconnects': async (attacker) => {
    const picture = await upload(attacker);
    const contentBlocks = Array.from({ length: 200 }, (_, id) => ({
      type: 2,
      sort: id,
      id,
      imageUrl: picture,
    }));
    const post = workOf(picture, '', { contentBlocks, tags: [] });
    await flood(attacker, 2000, '/community/works/publish', JSON.stringify(post));
  },
  'somebody stores 96 MB, and deletes pictures of comments and roles': async (attacker) => {
    const picture = await upload(attacker);
    const isPrivate = { visibility: 2, tags: [] };
    const workId = await publish(attacker, workOf(picture, '', isPrivate));
    await atOnce(10, async () => {
      for (let count = 0; count < 160; count += 1) {
        await publish(attacker, workOf(picture, longText(19_900), isPrivate));
      }
    });
    const comments = await atOnce(30, async () => {
      const imageUrls = [await upload(attacker, 'comments')];
      return attacker.call('/community/comments', { workId, content: '', imageUrls });
    });
    const role = { name: '白菜', oneLiner: '', privacy: 'public', cocreateEnabled: true, media: [] };
    const { roleId } = ((await attacker.call('/community/roles', role)) as { role: { roleId: string } }).role;
    await atOnce(30, (index) =>
      attacker.call(`/community/comments/${(comments[index] as { id: number }).id}/delete`, {}),
    );
    await atOnce(90, () => attacker.ask(`/community/roles/${roleId}/remove-owner`, {}));
  },
  'a guest searches among 100,000 hidden tags': async (attacker, guest) => {
    const picture = await upload(attacker);
    const id = await publish(attacker, workOf(picture, ''));
    const tags = () => Array.from({ length: 100 }, () => ({ name: `zq${longText(8)}` }));
    for (let count = 0; count < 1000; count += 1) {
      const work = workOf(picture, '', { tags: tags(), visibility: 2 });
      await attacker.ask(`/community/works/${id}`, work, undefined, 'PUT');
    }
    await guest.ask('/community/search?type=tag&keyword=zq');
  },
  'large pages are requested, but not read': async (attacker) => {
    const picture = await upload(attacker);
    for (let count = 0; count < 50; count += 1)
      await publish(attacker, workOf(picture, '\u0001'.repeat(19_900)));
    const { id } = (await attacker.call('/users/me')) as { readonly id: number };
    await atOnce(50, () => attacker.ask(`/community/users/${id}/works?limit=50`));
    await flood(attacker, 300, `/community/users/${id}/works?limit=50`);
  },
  'a guest sends 3,000 requests, but not their ends': (_, guest) =>
    flood(guest, 3000, '/community/works/publish', ' '.repeat(250_000), 1),
  'long works with 100 tags are published, changed and deleted': async (attacker) => {
    const picture = await upload(attacker);
    for (let count = 0; count < 10; count += 1) {
      const id = await publish(attacker, workOf(picture, longText(19_900)));
      const path = `/community/works/${id}`;
      await attacker.ask(path, workOf(picture, longText(19_900)), undefined, 'PUT');
      if (count % 2 === 0) await attacker.call(`${path}/delete-own`, {});
    }
  },
  'pictures are uploaded that take seconds or hours to decode': (attacker) =>
    Promise.all(hostilePictures.map((picture) => attacker.upload('works', 'image/jpeg', picture))),
  'somebody searches for 200 equal characters, in works of 19,900': async (attacker) => {
    const picture = await upload(attacker);
    for (let count = 0; count < 10; count += 1) await publish(attacker, workOf(picture, '画'.repeat(19_900)));
    for (let count = 0; count < 30; count += 1) {
      await attacker.call(`/community/search?type=content&keyword=${'画'.repeat(200)}`);
      await setTimeout(100);
    }
  },
};

/** Generated in advance, since that takes a while, too. */
const hostilePictures = [90, 90, 90, 20_000, 20_000].map(slowJpeg);

/** Reads the feed again and again, in a thread that the attacks don't slow down. */
const readFeed = `
  const { parentPort, workerData: [url, headers] } = require('node:worker_threads');
  (async () => {
    for (;;) {
      const start = performance.now();
      await (await fetch(url, { headers })).text();
      parentPort.postMessage(performance.now() - start);
      await new Promise((resolve) => setTimeout(resolve, 20));
    }
  })();`;

/** How long people wait for the feed while somebody attacks the service, and how much memory that takes. */
export default async function measureAttacks() {
  const folder = mkdtempSync(join(tmpdir(), 'zenvo-bench-'));
  // The service won't start without a built app.
  mkdirSync(join(folder, 'dist'));
  writeFileSync(join(folder, 'dist/index.html'), '');
  const service = await runService(folder);
  const origin = service.url.replace(/\/$/, '');
  const reader = await signInByApi(origin, '小林');
  const headers = { 'X-Device-Id': reader.deviceId, Authorization: `Bearer ${reader.tokens!.accessToken}` };
  const url = `${origin}/api/v1/community/works/feed`;
  const reading = new Worker(readFeed, { eval: true, execArgv: [], workerData: [url, headers] });
  let times: number[] = [];
  reading.on('message', (time: number) => times.push(time));
  try {
    const figures: Record<string, string> = {};
    for (const [meaning, attack] of Object.entries(attacks)) {
      const attacker = await signInByApi(origin, `${Object.keys(figures).length}`);
      times = [];
      await attack(attacker, new TestDevice(origin));
      const count = times.length;
      // The answer that is on its way belongs to this attack, too.
      while (times.length === count) await setTimeout(20);
      figures[`the slowest of ${times.length} answers while ${meaning}`] =
        `${Math.max(...times).toFixed(0)} ms`;
    }
    const status = readFileSync(`/proc/${service.processId}/status`, 'utf8');
    figures['the most memory that the service has used'] =
      `${Math.round(Number(/VmHWM:\s+(\d+)/.exec(status)![1]) / 1024)} MB`;
    return figures;
  } finally {
    await reading.terminate();
    service.stop();
    rmSync(folder, { recursive: true, force: true });
  }
}
