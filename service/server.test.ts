import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, fstatSync, mkdtempSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { Agent, request, type IncomingMessage } from 'node:http';
import { connect } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import sharp from 'sharp';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { WebSocket } from 'ws';
import { slowJpeg } from '../scripts/bench/hostilePictures.ts';
import { TestDevice } from '../scripts/testDevice.ts';
import { testControls } from '../scripts/testService.ts';
import { KilledJob, runPictureJob } from './pictureJobs.ts';
import { startServer, type RunningServer } from './server.ts';
import type { Tokens } from './sessions.ts';
import { Store } from './store.ts';
import type { Ticket } from './uploads.ts';
import { Users } from './users.ts';

const folder = mkdtempSync(join(tmpdir(), 'zenvo-server-'));
let server: RunningServer;
let origin: string;

beforeAll(async () => {
  server = await startServer({ port: 0, dataFolder: folder, families: [testControls] });
  origin = `http://localhost:${server.port}`;
});

afterAll(() => {
  server.close();
  rmSync(folder, { recursive: true });
});

const newDevice = (kind?: 'android-pad') => new TestDevice(origin, kind);

test('a data folder is locked for one service, but not for long after that was killed', async () => {
  await expect(startServer({ port: 0, dataFolder: folder })).rejects.toThrow(`port ${server.port}`);
  const orphaned = mkdtempSync(join(folder, 'orphaned-'));
  writeFileSync(join(orphaned, 'port'), '1');
  const starts = [0, 1].map(() => startServer({ port: 0, dataFolder: orphaned }));
  const [won, lost] = (await Promise.allSettled(starts)).toSorted((a) => (a.status === 'fulfilled' ? -1 : 1));
  expect([won!.status, lost!.status]).toEqual(['fulfilled', 'rejected']);
  (won as PromiseFulfilledResult<RunningServer>).value.close();
}, 20_000);

test('a service stops if another one has taken over its folder while it was suspended', async () => {
  const taken = mkdtempSync(join(folder, 'taken-'));
  const code = `
    const { lockDataFolder } = await import('${new URL('dataFolder.ts', import.meta.url).href}');
    await lockDataFolder(${JSON.stringify(taken)}, 1);
    setInterval(() => console.log('locked'), 100);`;
  const service = spawn(process.execPath, ['--import', 'tsx', '--input-type=module', '-e', code]);
  await once(service.stdout, 'data');
  writeFileSync(join(taken, 'port'), '1 other');
  expect(await once(service, 'exit')).toEqual([null, 'SIGKILL']);
}, 20_000);

test('a large body that no endpoint reads doesn’t break the connection, which others may share', async () => {
  const agent = new Agent({ keepAlive: true, maxSockets: 1 });
  const send = async (body: string) => {
    const sent = request(`${origin}/api/v1/nowhere`, { agent, method: 'POST' }).end(body);
    const [answer] = (await once(sent, 'response')) as [IncomingMessage];
    await answer.resume().toArray();
    return sent.reusedSocket;
  };
  await send('a'.repeat(250_000));
  // An unread body would close it half a second after the answer.
  await setTimeout(1000);
  expect(await send('')).toBe(true);
  agent.destroy();
});

describe('sessions', () => {
  test('an account has one session per kind of device, and a replaced one is told why', async () => {
    const [phone, tablet, newPhone] = [newDevice(), newDevice('android-pad'), newDevice()];
    const account = await phone.signIn();
    await tablet.signIn(account);
    await newPhone.signIn(account);
    expect(await Promise.all([tablet.who(), newPhone.who()])).toEqual([account.id, account.id]);
    expect(await Promise.all([phone.who(), phone.renew()])).toEqual([401_011, 401_011]);
  });

  test('guests, unknown tokens and other devices’ tokens get different codes', async () => {
    const [device, thief] = [newDevice(), newDevice()];
    await device.signIn();
    const { accessToken, refreshToken } = device.tokens!;
    expect(await thief.who()).toBe(401_000);
    expect(await thief.who('made-up')).toBe(401_001);
    expect(await thief.who(accessToken)).toBe(401_012);
    expect(await thief.renew(refreshToken)).toBe(401_012);
    expect(await thief.renew('made-up')).toBe(401_010);
  });

  test('tokens can be renewed again after a lost answer, until the new ones are used', async () => {
    const device = newDevice();
    const account = await device.signIn();
    const first = device.tokens!;
    await device.renew();
    device.tokens = (await device.renew(first.refreshToken)) as Tokens;
    expect(await device.who()).toBe(account.id);
    expect(await device.who(first.accessToken)).toBe(401_001);
    expect(await device.renew(first.refreshToken)).toBe(401_010);
    expect(await device.renew()).toMatchObject({ accessToken: expect.any(String) });
  });

  test('a new database doesn’t reuse the account ids of an old one', () => {
    const ids = ['a.db', 'b.db'].map((name) => new Users(new Store(join(folder, name))).create('小林').id);
    expect(new Set(ids).size).toBe(2);
    expect(ids.every((id) => Number.isSafeInteger(id) && id > 2 ** 32)).toBe(true);
  });
});

describe('uploads', () => {
  /** How often the service has a file open. */
  const timesOpen = (file: string) => {
    const { ino } = statSync(file);
    return readdirSync('/dev/fd').filter((name) => {
      try {
        return fstatSync(Number(name)).ino === ino;
      } catch {
        return false;
      }
    }).length;
  };

  const picture = () =>
    sharp({ create: { width: 800, height: 400, channels: 3, background: '#72b3ff' } })
      .png()
      .toBuffer();

  async function ticketFor(contentType = 'image/png'): Promise<Ticket> {
    const device = newDevice();
    await device.signIn();
    return (await device.call('/community/works/upload-url', { contentType })) as Ticket;
  }

  const put = async (url: string, body: BodyInit) => (await fetch(url, { method: 'PUT', body })).status;

  test('a picture is returned unchanged, or resized on request', async () => {
    const { uploadUrl, fileUrl, objectKey } = await ticketFor();
    const sent = await picture();
    // The second time, as after a lost answer.
    expect([await put(uploadUrl, sent), await put(uploadUrl, sent)]).toEqual([200, 200]);
    expect(fileUrl).toBe(`${origin}/uploads/${objectKey}`);
    const original = await fetch(fileUrl);
    expect(original.headers.get('content-type')).toBe('image/png');
    expect(Buffer.from(await original.arrayBuffer()).equals(sent)).toBe(true);
    const smaller = await fetch(`${fileUrl}?x-oss-process=image/resize,w_360/quality,q_80/format,webp`);
    const { format, width, height } = await sharp(await smaller.arrayBuffer()).metadata();
    expect([smaller.headers.get('content-type'), format, width, height]).toEqual([
      'image/webp',
      'webp',
      360,
      180,
    ]);
  });

  test('a resized picture is never taller than WebP allows', async () => {
    const { uploadUrl, fileUrl } = await ticketFor();
    const strip = { width: 400, height: 20_000, channels: 3, background: '#72b3ff' } as const;
    expect(await put(uploadUrl, await sharp({ create: strip }).png().toBuffer())).toBe(200);
    const smaller = await fetch(`${fileUrl}?x-oss-process=image/resize,w_360/quality,q_80/format,webp`);
    expect(await sharp(await smaller.arrayBuffer()).metadata()).toMatchObject({ width: 328, height: 16_383 });
  });

  test('a resized picture never takes more bytes than the original', async () => {
    const noise = (side: number) =>
      sharp({
        create: {
          width: side,
          height: side,
          channels: 3,
          background: '#888',
          noise: { type: 'gaussian', mean: 128, sigma: 60 },
        },
      });
    const tile = await noise(30).png().toBuffer();
    const tiled = noise(2500).composite([{ input: tile, tile: true }]);
    const pixelArt = noise(24).resize(1280, 1280, { kernel: 'nearest' });
    const pictures = {
      // A small file that was made to waste space.
      png: [await tiled.png({ palette: true }).toBuffer(), 1200, 'image/webp', 600],
      // These aren't large, so they are served themselves.
      jpeg: [await noise(600).jpeg({ quality: 10 }).toBuffer(), 1200, 'image/jpeg', 600],
      webp: [await pixelArt.webp({ lossless: true }).toBuffer(), 360, 'image/webp', 1280],
    } as const;
    for (const [format, [sent, wanted, type, width]] of Object.entries(pictures)) {
      const { uploadUrl, fileUrl } = await ticketFor(`image/${format}`);
      expect(await put(uploadUrl, sent)).toBe(200);
      for (let times = 0; times < 2; times += 1) {
        const smaller = await fetch(
          `${fileUrl}?x-oss-process=image/resize,w_${wanted}/quality,q_80/format,webp`,
        );
        const bytes = await smaller.arrayBuffer();
        expect(bytes.byteLength).toBeLessThanOrEqual(sent.length);
        expect(smaller.headers.get('content-type')).toBe(type);
        expect((await sharp(bytes).metadata()).width).toBe(width);
      }
    }
  });

  test('copies are turned like the original, which browsers do for JPEG, but not for WebP', async () => {
    for (const [format, width, height] of [
      ['jpeg', 360, 720],
      ['webp', 360, 180],
    ] as const) {
      const { uploadUrl, fileUrl, objectKey } = await ticketFor(`image/${format}`);
      const turned = sharp(await picture()).withMetadata({ orientation: 6 });
      expect(await put(uploadUrl, await turned.toFormat(format, { quality: 100 }).toBuffer())).toBe(200);
      const smaller = await fetch(`${fileUrl}?x-oss-process=image/resize,w_360/quality,q_80/format,webp`);
      expect(await sharp(await smaller.arrayBuffer()).metadata()).toMatchObject({ width, height });
      const size = await server.service.uploads.sizeOf(objectKey);
      expect(size.width / size.height).toBe(width / height);
    }
  });

  test('a photo with a short film behind it is accepted', async () => {
    const photo = await sharp(await picture())
      .jpeg()
      .toBuffer();
    const film = Buffer.alloc(100_000, Buffer.from('ffda', 'hex'));
    expect(await put((await ticketFor('image/jpeg')).uploadUrl, Buffer.concat([photo, film]))).toBe(200);
  });

  test('a damaged picture is still resized', async () => {
    const { uploadUrl, fileUrl } = await ticketFor();
    const sent = await picture();
    expect(await put(uploadUrl, sent.subarray(0, sent.length - 200))).toBe(200);
    const smaller = await fetch(`${fileUrl}?x-oss-process=image/resize,w_360/quality,q_80/format,webp`);
    expect(smaller.status).toBe(200);
  });

  test('a video can be read in ranges', async () => {
    const { uploadUrl, fileUrl } = await ticketFor('video/mp4');
    const video = Buffer.concat([Buffer.from('0000ftypisom'), Buffer.alloc(3_000_000, 'film')]);
    expect(await put(uploadUrl, video)).toBe(200);
    const part = async (range: string) => {
      const answer = await fetch(fileUrl, { headers: { Range: range } });
      const bytes = Buffer.from(await answer.arrayBuffer());
      return [
        answer.status,
        answer.headers.get('content-range'),
        bytes.length,
        bytes.toString('latin1', 0, 4),
      ];
    };
    const { length } = video;
    expect(await part('bytes=0-1')).toEqual([206, `bytes 0-1/${length}`, 2, '00']);
    expect(await part('bytes=4-7')).toEqual([206, `bytes 4-7/${length}`, 4, 'ftyp']);
    expect(await part(`bytes=${length - 4}-`)).toEqual([
      206,
      `bytes ${length - 4}-${length - 1}/${length}`,
      4,
      'film',
    ]);
    expect(await part(`bytes=${length}-`)).toEqual([416, `bytes */${length}`, 0, '']);
    expect(await part('bytes=-9')).toEqual([200, null, length, '0000']);
  });

  test('a file is closed if the client disconnects before it is sent', async () => {
    const { uploadUrl, fileUrl, objectKey } = await ticketFor();
    const noise = { type: 'gaussian', mean: 128, sigma: 60 } as const;
    const large = { width: 2000, height: 2000, channels: 3, background: '#72b3ff', noise } as const;
    expect(await put(uploadUrl, await sharp({ create: large }).png().toBuffer())).toBe(200);
    const leaving = new AbortController();
    const smaller = `${fileUrl}?x-oss-process=image/resize,w_1200/quality,q_80/format,webp`;
    const asked = fetch(smaller, { signal: leaving.signal });
    // The resized copy is being made, so the request has arrived, but has no answer yet.
    const copies = join(folder, 'smaller', 'w1200');
    await expect.poll(() => existsSync(copies), { interval: 2 }).toBe(true);
    leaving.abort();
    await expect(asked).rejects.toThrow();
    await (await fetch(smaller)).arrayBuffer();
    await expect.poll(() => timesOpen(join(copies, `${objectKey}.webp`))).toBe(0);
  });

  test('of many requests on a connection, only the one being answered opens its file', async () => {
    const { uploadUrl, fileUrl, objectKey } = await ticketFor('video/mp4');
    const video = Buffer.concat([Buffer.from('0000ftyp'), Buffer.alloc(20_000_000)]);
    expect(await put(uploadUrl, video)).toBe(200);
    const { port, pathname } = new URL(fileUrl);
    const get = (range = '') => `GET ${pathname} HTTP/1.1\r\nHost: localhost\r\n${range}\r\n`;
    const file = join(folder, 'uploads', objectKey);
    const unread = connect(Number(port), 'localhost').pause();
    unread.write(get().repeat(100));
    await expect.poll(() => timesOpen(file)).toBe(1);
    await setTimeout(200);
    expect(timesOpen(file)).toBe(1);
    unread.destroy();
    await expect.poll(() => timesOpen(file)).toBe(0);

    const read = connect(Number(port), 'localhost');
    read.write(['0-1', '4-7', '6-7'].map((range) => get(`Range: bytes=${range}\r\n`)).join(''));
    let answers = '';
    read.on('data', (part) => (answers += part.toString()));
    await expect.poll(() => answers).toMatch(/\r\n\r\n00HTTP.*\r\n\r\nftypHTTP.*\r\n\r\nyp$/s);
    read.destroy();
  });

  test('an animation with too many frames is refused', async () => {
    const frame = Buffer.from('21f90400010000002c0000000001000100000202440100', 'hex');
    const moving = (frames: number) => {
      const start = Buffer.from('47494638396101000100800000000000ffffff', 'hex');
      return Buffer.concat([start, ...Array.from({ length: frames }, () => frame), Buffer.from(';')]);
    };
    const { uploadUrl } = await ticketFor('image/gif');
    expect(await put(uploadUrl, moving(5001))).toBe(400);
    expect(await put(uploadUrl, moving(3))).toBe(200);
  });

  test('hostile pictures are refused at once, and one that takes too long is given up', async () => {
    const drawing = '<svg xmlns="http://www.w3.org/2000/svg" width="9" height="9"/>';
    expect(await put((await ticketFor()).uploadUrl, drawing)).toBe(400);
    const start = performance.now();
    expect(await put((await ticketFor('image/jpeg')).uploadUrl, slowJpeg(20_000))).toBe(400);
    // Decoding it takes minutes.
    expect(performance.now() - start).toBeLessThan(10_000);
    const file = join(folder, 'slow.jpeg');
    writeFileSync(file, slowJpeg(1000));
    const copy = { file, width: 360, copy: join(folder, 'copy.webp') };
    await expect(runPictureJob('copy', copy, { seconds: 0.1 })).rejects.toThrow(KilledJob);
    writeFileSync(file, await picture());
    expect(await runPictureJob('size', file)).toEqual({ width: 800, height: 400 });
  });

  test('only signed uploads of the right format are accepted', async () => {
    const { uploadUrl, fileUrl } = await ticketFor();
    const { uploadUrl: otherUrl } = await ticketFor('image/jpeg');
    const sent = await picture();
    expect(await put(fileUrl, sent)).toBe(403);
    expect(await put(fileUrl + new URL(otherUrl).search, sent)).toBe(403);
    expect(await put(uploadUrl.replace(/Expires=\d+/, 'Expires=9999999999999'), sent)).toBe(403);
    expect(await put(otherUrl, sent)).toBe(400);
    expect(await put(uploadUrl, '<script>')).toBe(400);
    expect((await fetch(fileUrl)).status).toBe(404);
    expect(await put(uploadUrl, sent)).toBe(200);
    for (const process of ['image/resize,w_361/quality,q_80/format,webp', '../../zenvo.db']) {
      expect((await fetch(`${fileUrl}?x-oss-process=${process}`)).status).toBe(400);
    }
    expect((await fetch(`${origin}/uploads/..%2fzenvo.db`)).status).toBe(404);
    expect(await newDevice().call('/community/works/upload-url', { contentType: 'image/png' })).toBe(401_000);
    expect(await ticketFor('image/svg+xml')).toBe(400);
  });
});

test('older versions are offered an update, which is mandatory below the minimum version', async () => {
  server.service.store.run("insert into releases (version, min_version) values ('1.10', '1.2.1')");
  const ask = (version: string) => newDevice().call(`/community/app-version/check?currentVersion=${version}`);
  const offers = {
    '1.2': [true, true],
    '1.9.3': [true, false],
    '1.10.0': [false, false],
    '2': [false, false],
  };
  for (const [version, [hasUpdate, forceUpdate]] of Object.entries(offers)) {
    expect(await ask(version)).toMatchObject({ hasUpdate, forceUpdate, latestVersion: '1.10' });
  }
  expect(await ask("1'--")).toBe(400);
});

describe('the push socket', () => {
  const open = (token: string) => {
    const socket = new WebSocket(`${origin.replace('http', 'ws')}/api/v1/push/ws?deviceId=1`, [
      'bearer',
      token,
    ]);
    const closed = new Promise<number>((resolve) => socket.on('close', resolve));
    return { socket, closed };
  };

  test('delivers messages to their user until the session ends', async () => {
    const device = newDevice();
    const account = await device.signIn();
    const { socket, closed } = open(device.tokens!.accessToken);
    const message = new Promise((resolve) =>
      socket.on('message', (data) => resolve(JSON.parse((data as Buffer).toString()))),
    );
    await new Promise((resolve) => socket.on('open', resolve));
    expect(server.service.push.send(account.id + 1, () => ({}))).toBe(false);
    expect(server.service.push.send(account.id, () => ({ title: '新的评论' }))).toBe(true);
    expect(await message).toEqual({ title: '新的评论' });
    await newDevice().signIn(account);
    expect(server.service.push.send(account.id, () => ({ title: '不再送达' }))).toBe(false);
    expect(await closed).toBe(4001);
    expect(await open('made-up').closed).toBe(4001);
  });
});
