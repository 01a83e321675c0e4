import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { WebSocketServer } from 'ws';
import { serverMaker } from './generationServer.ts';
import type { Job } from './tasks.ts';

/*
 * Answers like a generation server. The result is the uploaded picture that the graph names, inverted, which proves
 * that the right bytes went both ways.
 */
const files = new Map<string, Buffer>();
const calls: string[] = [];
let socket: { send(text: string): void } | undefined;
let stays = false;
let answersNonsense = false;

async function answerRequest(request: IncomingMessage, response: ServerResponse): Promise<void> {
  const { pathname, searchParams } = new URL(request.url!, 'http://server');
  const body = await buffer(request);
  calls.push(`${request.method} ${pathname}`);
  const answer = (value: unknown) => response.end(JSON.stringify(value));
  if (pathname === '/upload/image') {
    const form = await new Response(body, {
      headers: { 'Content-Type': request.headers['content-type']! },
    }).formData();
    const file = form.get('image') as File;
    files.set(file.name, Buffer.from(await file.arrayBuffer()));
    answer({ name: file.name, subfolder: '', type: 'input' });
  } else if (pathname === '/prompt') {
    const { prompt } = JSON.parse(body.toString()) as {
      prompt: Record<string, { inputs: { image: string } }>;
    };
    const file = files.get(prompt['1']!.inputs.image);
    if (!file) {
      response.writeHead(400).end('{}');
      return;
    }
    files.set(
      'result',
      answersNonsense ? Buffer.from('<html>') : await sharp(file).negate().jpeg().toBuffer(),
    );
    answer({ prompt_id: 'task', number: 1 });
    const tell = (type: string, data: object) =>
      socket!.send(JSON.stringify({ type, data: { prompt_id: 'task', ...data } }));
    setTimeout(() => {
      if (answersNonsense) for (const text of ['<html>', 'null', '{"type":1}']) socket!.send(text);
      tell('progress', { value: 1, max: 4 });
      if (!stays) tell('executing', { node: null });
    }, 20);
  } else if (pathname === '/history/task') {
    answer({ task: { outputs: { 9: { images: [{ filename: 'result', subfolder: '', type: 'output' }] } } } });
  } else if (pathname === '/view') response.end(files.get(searchParams.get('filename')!));
  else answer({ queue_running: [[0, 'task']] });
}

const server = createServer((request, response) => void answerRequest(request, response));

beforeAll(async () => {
  new WebSocketServer({ server }).on('connection', (connected) => (socket = connected));
  await new Promise<void>((resolve) => server.listen(0, resolve));
  writeFileSync(
    picture,
    await sharp({ create: { ...size, channels: 3, background: 'white' } })
      .png()
      .toBuffer(),
  );
});
afterAll(() => {
  rmSync(folder, { recursive: true });
  server.closeAllConnections();
  server.close();
});

const folder = mkdtempSync(join(tmpdir(), 'zenvo-generation-'));
const picture = join(folder, 'picture.png');
const size = { width: 8, height: 8 };
const template = { 1: { class_type: 'LoadImage', inputs: { image: '' }, _meta: { title: 'image' } } };
const job: Job = {
  workflowId: 'own',
  prompt: '',
  strength: 0.5,
  size,
  picture,
  mask: undefined,
  references: [],
  isLive: false,
};
const make = (
  given: Partial<Job> = {},
  signal = new AbortController().signal,
  onProgress: (part: number) => void = () => undefined,
) =>
  serverMaker(`http://localhost:${(server.address() as AddressInfo).port}`, template)(
    { ...job, ...given },
    onProgress,
    signal,
  );

test('a picture is uploaded to the server, and its result comes back', async () => {
  const onProgress = vi.fn();
  const result = await make({}, undefined, onProgress);
  expect((await sharp(result).metadata()).format).toBe('png');
  expect((await sharp(result).stats()).dominant).toEqual({ r: 8, g: 8, b: 8 });
  expect(onProgress).toHaveBeenCalledWith(0.25);
});

test('nonsense from the server fails only the task', async () => {
  answersNonsense = true;
  await expect(make()).rejects.toThrow('生成服务器没有返回图片');
  answersNonsense = false;
});

test('an abandoned task is cancelled on the server, too', async () => {
  stays = true;
  const ending = new AbortController();
  await expect(make({}, ending.signal, () => ending.abort())).rejects.toThrow('任务已取消');
  expect(calls.slice(-3)).toEqual(['POST /queue', 'GET /queue', 'POST /interrupt']);
});

test('a workflow without inputs for references says so', async () => {
  await expect(make({ references: [picture] })).rejects.toThrow('参考图工作流缺少 title=image1');
});
