import { existsSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, beforeAll, expect } from 'vitest';
import { WebSocket } from 'ws';
import type { Page } from '../service/paging.ts';
import { startServer, type RunningServer } from '../service/server.ts';
import type { Service } from '../service/service.ts';
import { TestDevice } from './testDevice.ts';
import { testControls } from './testService.ts';

/** An item of a list, such as a work or a comment. */
export type Item = { readonly id: number } & Readonly<Record<string, unknown>>;

/** A user of the community. */
export class Member extends TestDevice {
  id = 0;

  async get(path: string): Promise<Record<string, unknown>> {
    return (await this.call(`/community${path}`)) as Record<string, unknown>;
  }

  async post(path: string, body: object = {}): Promise<Record<string, unknown>> {
    return (await this.call(`/community${path}`, body)) as Record<string, unknown>;
  }

  /** The answer's data, or the code of the refusal. */
  async put(path: string, body: object): Promise<unknown> {
    const { code, data } = await this.ask(`/community${path}`, body, undefined, 'PUT');
    return code === 0 ? data : code;
  }

  /** The ids on the first page of a list, or on several pages. */
  async ids(path: string, pages = 1, limit = 20): Promise<readonly number[]> {
    const ids: number[] = [];
    for (let cursor = '', page = 0; page < pages; page += 1) {
      const answer = (await this.get(
        `${path}${path.includes('?') ? '&' : '?'}limit=${limit}${cursor}`,
      )) as unknown;
      const { items, nextCursor, nextCursorToken: token } = answer as Page<Item>;
      ids.push(...items.map((item) => item.id));
      if (!nextCursor && !token) break;
      cursor = token ? `&cursorToken=${token}` : `&cursor=${nextCursor}`;
    }
    return ids;
  }

  /** Uploads a picture, and resolves to its address. */
  async picture(kind = 'works'): Promise<string> {
    return this.upload(kind, 'image/png', await onePicture);
  }

  async publish(work: object = {}): Promise<number> {
    return (await this.post('/works/publish', await this.work(work))).id as number;
  }

  /** The body of a request that publishes or changes a work. */
  async work(changes: object = {}): Promise<object> {
    this.#picture ??= await this.picture();
    return {
      type: 1,
      title: '晚风',
      summary: '',
      contentBlocks: [{ type: 2, sort: 0, id: 1, imageUrl: this.#picture }],
      visibility: 1,
      aiUsed: false,
      originalityType: 1,
      allowAiTraining: false,
      allowDownload: true,
      downloadWatermark: true,
      sourceDeclared: false,
      roleIds: [],
      ...changes,
    };
  }

  async createRole(changes: object = {}): Promise<string> {
    return ((await this.post('/roles', await this.role(changes))).role as { roleId: string }).roleId;
  }

  /** The body of a request that creates or changes a role. */
  async role(changes: object = {}): Promise<object> {
    const objectKey = keyOf(await this.picture('roles'));
    return {
      name: '白菜',
      oneLiner: '爱下雨天的猫',
      description: '',
      privacy: 'public',
      cocreateEnabled: true,
      media: [
        { objectKey, mediaType: 'image', source: 'upload', sortOrder: 0, width: 60, height: 80 },
        { objectKey, mediaType: 'three_view', source: 'studio', sortOrder: 1 },
      ],
      ...changes,
    };
  }

  /** Opens the push socket of an open app or, with a push name, of a device on which the app is closed. */
  async listen(pushName?: string): Promise<{ readonly messages: Item[]; readonly close: () => void }> {
    const [path, protocols] = pushName
      ? ['devices/ws', ['device', pushName]]
      : ['ws', ['bearer', this.tokens!.accessToken]];
    const socket = new WebSocket(`${this.origin.replace('http', 'ws')}/api/v1/push/${path}`, protocols);
    const messages: Item[] = [];
    socket.on('message', (data) => messages.push(JSON.parse((data as Buffer).toString()) as Item));
    await new Promise((resolve, reject) => socket.once('open', resolve).once('error', reject));
    return { messages, close: () => socket.close() };
  }

  #picture: string | undefined;
}

/** The key of an uploaded file, from its address. */
export const keyOf = (url: string) => /uploads\/(.*)/.exec(url)![1]!;

const onePicture = sharp({ create: { width: 60, height: 80, channels: 3, background: '#fc8' } })
  .png()
  .toBuffer();

/** Files that some table mentions, but that the service deletes as unused. */
async function forgottenFiles({ store, uploads }: Service, dataFolder: string): Promise<readonly string[]> {
  const tables = store.all<{ readonly name: string }>(
    `select name from sqlite_master
     where type = 'table' and sql not like '%virtual%' and name not like '%search%' and name <> 'file_uses'`,
  );
  const text = JSON.stringify(tables.map(({ name }) => store.all(`select * from ${name}`)));
  const files = [...new Set(text.match(/[a-z]+\/\d+\/[\da-f]{32}\.\w+/g))].filter((key) =>
    existsSync(join(dataFolder, 'uploads', key)),
  );
  store.run('update file_uses set ends_at = 0 where ends_at is not null');
  await uploads.cleaner.clean();
  return files.filter((key) => !existsSync(join(dataFolder, 'uploads', key)));
}

type Several<Count extends number, Found extends Member[] = []> = Found['length'] extends Count
  ? Found
  : Several<Count, [...Found, Member]>;

/** Starts a service with an empty community for the tests of a file. */
export function testCommunity() {
  const folder = mkdtempSync(join(tmpdir(), 'zenvo-community-'));
  let server: RunningServer;
  beforeAll(async () => {
    server = await startServer({ port: 0, dataFolder: folder, families: [testControls] });
  });
  afterAll(async () => {
    const forgotten = await forgottenFiles(server.service, folder);
    server.close();
    rmSync(folder, { recursive: true });
    expect(forgotten, 'Used, but missing in the view file_references').toEqual([]);
  });
  const origin = () => `http://localhost:${server.port}`;
  const guest = (kind?: 'android-pad') => new Member(origin(), kind);
  const signIn = async (member: Member, account?: Member) => {
    member.id = (await member.signIn(account)).id;
    return member;
  };
  return {
    origin,
    dataFolder: folder,
    guest,
    service: () => server.service,
    join: <Count extends number>(count: Count) =>
      Promise.all(Array.from({ length: count }, () => signIn(guest()))) as Promise<Several<Count>>,
    /** The same user on a tablet. */
    tabletOf: (member: Member) => signIn(guest('android-pad'), member),
  };
}
