import { randomUUID } from 'node:crypto';
import { readdirSync, readFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import * as v from 'valibot';
import { WebSocket } from 'ws';
import { logError } from '../log.ts';
import { runPictureJob } from '../pictureJobs.ts';
import { TaskProblem, type Job, type Maker } from './tasks.ts';
import type { Workflow } from './workflows.ts';

/*
 * Passes tasks on to your own generation server. Each workflow is a JSON file with what the app shows and the server's
 * graph, as exported from its page. The titles of the graph's nodes say where the inputs go: see `fill`.
 */

const node = v.looseObject({
  inputs: v.record(v.string(), v.unknown()),
  _meta: v.optional(v.looseObject({ title: v.optional(v.string()) })),
});
const graphSchema = v.record(v.string(), node);
type Graph = v.InferOutput<typeof graphSchema>;

const fileSchema = v.object({
  name: v.string(),
  taskType: v.picklist([1, 2, 3]),
  denoise: v.optional(v.pipe(v.number(), v.minValue(0), v.maxValue(1)), 0.85),
  defaultPrompt: v.pipe(v.string(), v.regex(/\S/)),
  generationNotice: v.optional(v.string(), ''),
  template: graphSchema,
});

interface ServerWorkflow {
  readonly workflow: Workflow;
  readonly template: Graph;
}

/** A file is named after the workflow's id. */
export function readWorkflows(folder: string): readonly ServerWorkflow[] {
  return readdirSync(folder)
    .filter((name) => name.endsWith('.json'))
    .toSorted()
    .map((name) => {
      const { template, ...file } = v.parse(fileSchema, JSON.parse(readFileSync(join(folder, name), 'utf8')));
      return { workflow: { ...file, id: basename(name, '.json'), realTimeDrawSupported: false }, template };
    });
}

const messageSchema = v.pipe(
  v.string(),
  v.parseJson(),
  v.object({
    type: v.string(),
    data: v.looseObject({
      prompt_id: v.optional(v.string()),
      value: v.optional(v.number()),
      max: v.optional(v.number()),
      node: v.optional(v.nullable(v.string())),
    }),
  }),
);
const uploadedSchema = v.object({ name: v.string(), subfolder: v.optional(v.string(), '') });
const queuedSchema = v.object({ prompt_id: v.string() });
const historySchema = v.record(
  v.string(),
  v.looseObject({
    outputs: v.record(
      v.string(),
      v.looseObject({
        images: v.optional(
          v.array(v.object({ filename: v.string(), subfolder: v.string(), type: v.string() })),
        ),
      }),
    ),
  }),
);

/** Requests to the server. They need a signal, since some servers never answer. */
const requestsTo = (address: string, signal: AbortSignal) => {
  const fetchFrom = async (path: string, init?: RequestInit): Promise<Response> => {
    const response = await fetch(address + path, { ...init, signal }).catch(() => undefined);
    if (!response) throw new TaskProblem('生成服务器无法连接，请稍后重试');
    if (!response.ok) throw new TaskProblem(`生成服务器拒绝了任务（HTTP ${response.status}）`);
    return response;
  };
  const ask = async (path: string, init?: RequestInit): Promise<unknown> =>
    (await fetchFrom(path, init)).json().catch(() => undefined);
  const post = (path: string, body: object) =>
    ask(path, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify(body),
    });
  return { fetchFrom, ask, post };
};

export function serverMaker(address: string, template: Graph): Maker {
  return async (job, onProgress, signal) => {
    const { fetchFrom, ask, post } = requestsTo(address, signal);
    const upload = async (path: string) => {
      const form = new FormData();
      form.append('image', new Blob([await readFile(path)]), `${randomUUID()}-${basename(path)}`);
      const { name, subfolder } = v.parse(
        uploadedSchema,
        await ask('/upload/image', { method: 'POST', body: form }),
      );
      return subfolder ? `${subfolder}/${name}` : name;
    };
    const graph = await fill(structuredClone(template), job, upload);
    const clientId = randomUUID();
    const socket = new WebSocket(`${address.replace(/^http/, 'ws')}/ws?clientId=${clientId}`);
    let id: string | undefined;
    try {
      // Messages that arrive before we know the task's id are ignored: the history has the result.
      const finished = new Promise<void>((resolve, reject) => {
        const fail = (message: string) => reject(new TaskProblem(message));
        signal.addEventListener('abort', () => fail('任务已取消'));
        socket.on('error', () => fail('生成服务器无法连接，请稍后重试'));
        socket.on('close', () => fail('生成服务器中断了连接，请重试'));
        socket.on('message', (data: Buffer, isBinary) => {
          if (isBinary) return;
          const message = v.safeParse(messageSchema, data.toString());
          if (!message.success || (message.output.data.prompt_id ?? id) !== id) return;
          const { type, data: details } = message.output;
          if (type === 'progress' && details.max) {
            onProgress(Math.min(1, (details.value ?? 0) / details.max));
          }
          if (type === 'execution_success' || (type === 'executing' && details.node === null)) resolve();
          if (type === 'execution_error' || type === 'execution_interrupted') fail('生成服务器未能完成任务');
        });
      });
      finished.catch(() => undefined);
      await Promise.race([new Promise((resolve) => socket.once('open', resolve)), finished]);
      id = v.parse(queuedSchema, await post('/prompt', { prompt: graph, client_id: clientId })).prompt_id;
      await finished;
      const history = v.parse(historySchema, await ask(`/history/${encodeURIComponent(id)}`));
      const [image] = Object.values(history[id]?.outputs ?? {}).flatMap(({ images = [] }) => images);
      if (!image) throw new TaskProblem('生成服务器没有返回图片');
      const result = await fetchFrom(`/view?${new URLSearchParams(image)}`);
      return await asPng(await result.arrayBuffer());
    } catch (error) {
      if (id !== undefined && signal.aborted) await abandon(id, address);
      throw error;
    } finally {
      socket.removeAllListeners('close');
      socket.close();
    }
  };
}

async function asPng(picture: ArrayBuffer): Promise<Uint8Array> {
  try {
    return await runPictureJob('toPng', new Uint8Array(picture));
  } catch {
    throw new TaskProblem('生成服务器没有返回图片');
  }
}

/** Short, since the next task has to wait for this. */
const abandonTimeout = 5000;

/** Cancels a task on the server. Interrupts only if this task is running, since that stops whichever task is. */
async function abandon(id: string, address: string): Promise<void> {
  const { ask, post } = requestsTo(address, AbortSignal.timeout(abandonTimeout));
  try {
    await post('/queue', { delete: [id] });
    const queue = JSON.stringify(
      ((await ask('/queue')) as { queue_running?: unknown } | undefined)?.queue_running,
    );
    if (queue?.includes(id)) await post('/interrupt', {});
  } catch (error) {
    logError('AI task not stopped:', error);
  }
}

async function fill(graph: Graph, job: Job, upload: (path: string) => Promise<string>): Promise<Graph> {
  const titled = (title: string) => Object.values(graph).filter(({ _meta }) => _meta?.title === title);
  const set = (title: string, values: Readonly<Record<string, unknown>>) => {
    for (const { inputs } of titled(title)) {
      for (const [name, value] of Object.entries(values)) if (name in inputs) inputs[name] = value;
    }
  };
  set('prompt', { text: job.prompt, value: job.prompt, prompt: job.prompt });
  set('strength', { denoise: job.strength, value: job.strength });
  set('size', { ...job.size });
  const seed = Math.floor(Math.random() * 2 ** 48);
  set('seed', { seed, noise_seed: seed, value: seed });
  if (titled('image').length > 0) set('image', { image: await upload(job.picture) });
  if (job.mask && titled('mask').length > 0) set('mask', { image: await upload(job.mask) });
  if (job.references.length > 0 && titled('image1').length === 0)
    throw new TaskProblem('参考图工作流缺少 title=image1');
  for (const [index, path] of job.references.entries()) {
    if (titled(`image${index + 1}`).length > 0) set(`image${index + 1}`, { image: await upload(path) });
  }
  return graph;
}
