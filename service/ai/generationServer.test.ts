import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { buffer } from 'node:stream/consumers';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { WebSocketServer } from 'ws';
import { serverMaker } from './generationServer.ts';
import type { Job } from './tasks.ts';

/*
 * A server that answers as generation servers do: it keeps what is uploaded, and gives back the picture that the graph
 * names, turned round, so that the right bytes must have gone both ways.
 */
const files = new Map<string, Buffer>();
const calls: string[] = [];
let socket: { send(text: string): void } | undefined;
let stays = false;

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
    files.set('result', Buffer.from(file.toReversed()));
    answer({ prompt_id: 'task', number: 1 });
    const tell = (type: string, data: object) =>
      socket!.send(JSON.stringify({ type, data: { prompt_id: 'task', ...data } }));
    setTimeout(() => {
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
});
afterAll(() => {
  server.closeAllConnections();
  server.close();
});

const template = { 1: { class_type: 'LoadImage', inputs: { image: '' }, _meta: { title: 'image' } } };
const job: Job = {
  workflowId: 'own',
  prompt: '',
  strength: 0.5,
  size: { width: 1, height: 1 },
  picture: import.meta.filename,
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

test('a picture goes to the server, and comes back as what has become of it', async () => {
  const onProgress = vi.fn();
  const result = await make({}, undefined, onProgress);
  expect(Buffer.from(result.toReversed()).toString()).toContain('comes back as what has become of it');
  expect(onProgress).toHaveBeenCalledWith(0.25);
});

test('a task that nobody waits for is taken from the server, too', async () => {
  stays = true;
  const ending = new AbortController();
  await expect(make({}, ending.signal, () => ending.abort())).rejects.toThrow('任务已取消');
  expect(calls.slice(-3)).toEqual(['POST /queue', 'GET /queue', 'POST /interrupt']);
});

test('a workflow that has no place for other pictures says so', async () => {
  await expect(make({ references: [import.meta.filename] })).rejects.toThrow('参考图工作流缺少 title=image1');
});
