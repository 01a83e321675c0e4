import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import sharp from 'sharp';
import type { Tokens } from '../../service/sessions.ts';
import { TestDevice } from '../testDevice.ts';
import { slowJpeg } from './hostilePictures.ts';
import { runService } from './pages.ts';

type Attack = (attacker: TestDevice) => Promise<unknown>;

const longText = (length: number) =>
  Array.from({ length }, () => String.fromCodePoint(0x4e00 + Math.floor(Math.random() * 20_000))).join('');

const smallPicture = sharp({ create: { width: 60, height: 80, channels: 3, background: '#fc8' } })
  .png()
  .toBuffer();

const longWork = async (author: TestDevice, text: string) => ({
  title: '晚风',
  contentBlocks: [
    { type: 2, sort: 0, id: 1, imageUrl: await author.upload('works', 'image/png', await smallPicture) },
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
});

async function publish(author: TestDevice, text: string): Promise<number> {
  const work = await longWork(author, text);
  return ((await author.call('/community/works/publish', work)) as { readonly id: number }).id;
}

/** Generated in advance, since that takes a while, too. */
const hostilePictures = [90, 90, 90, 20_000, 20_000].map(slowJpeg);

const attacks: Readonly<Record<string, Attack>> = {
  'nobody attacks': () => setTimeout(2000),
  'a role has a name of 250,000 letters': (attacker) =>
    attacker.ask('/community/roles', {
      name: 'a'.repeat(250_000),
      oneLiner: '',
      privacy: 'public',
      cocreateEnabled: true,
      media: [],
    }),
  'long works with 100 tags are published, changed and deleted': async (attacker) => {
    for (let count = 0; count < 10; count += 1) {
      const id = await publish(attacker, longText(19_900));
      await attacker.ask(
        `/community/works/${id}`,
        await longWork(attacker, longText(19_900)),
        undefined,
        'PUT',
      );
      if (count % 2 === 0) await attacker.call(`/community/works/${id}/delete-own`, {});
    }
  },
  'works of 19,900 equal letters are published and deleted': async (attacker) => {
    const ids = await Promise.all(Array.from({ length: 10 }, () => publish(attacker, 'a'.repeat(19_900))));
    for (const id of ids) await attacker.call(`/community/works/${id}/delete-own`, {});
  },
  'pictures are uploaded that take seconds or hours to decode': (attacker) =>
    Promise.all(hostilePictures.map((picture) => attacker.upload('works', 'image/jpeg', picture))),
  'the author of these works changes their name': async (attacker) => {
    await attacker.call('/users/profile', { nickname: '新的名字' });
    await setTimeout(2000);
  },
  'somebody searches for 200 equal characters, in works of 19,900': async (attacker) => {
    for (let count = 0; count < 10; count += 1) await publish(attacker, '画'.repeat(19_900));
    for (let count = 0; count < 30; count += 1) {
      await attacker.call(`/community/search?type=content&keyword=${'画'.repeat(200)}`);
      await setTimeout(100);
    }
  },
};

/** How long people wait for the feed while somebody attacks the service. */
export default async function measureAttacks() {
  const folder = mkdtempSync(join(tmpdir(), 'zenvo-bench-'));
  // The service won't start without a built app.
  mkdirSync(join(folder, 'dist'));
  writeFileSync(join(folder, 'dist/index.html'), '');
  const service = await runService(folder);
  try {
    const origin = service.url.replace(/\/$/, '');
    const [reader, attacker] = [await signIn(origin, '小林'), await signIn(origin, '小满')];
    const figures: Record<string, string> = {};
    for (const [meaning, attack] of Object.entries(attacks)) {
      const times: number[] = [];
      let isOver = false;
      const reading = (async () => {
        while (!isOver) {
          const start = performance.now();
          await reader.ask('/community/works/feed');
          times.push(performance.now() - start);
          await setTimeout(20);
        }
      })();
      await attack(attacker).finally(() => (isOver = true));
      await reading;
      const slowest = `${Math.max(...times).toFixed(0)} ms`;
      figures[`the slowest of ${times.length} answers while ${meaning}`] = slowest;
    }
    return figures;
  } finally {
    service.stop();
    rmSync(folder, { recursive: true, force: true });
  }
}

/** Registers somebody with a test account. */
async function signIn(origin: string, name: string): Promise<TestDevice> {
  const device = new TestDevice(origin);
  const login = await device.call('/auth/login/oauth', { provider: 'WECHAT', token: `test:${name}` });
  const account = await device.call('/auth/register/v2/complete', login as object);
  if (typeof account === 'number') throw new Error(`Signing in failed with code ${account}`);
  device.tokens = account as Tokens;
  return device;
}
