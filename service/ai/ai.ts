/*
 * Registers the routes around picture generation and connects uploads, makers and Tasks. A client
 * uploads a drawing with a ticket, posts a task that names it, and reads progress and result from
 * the event stream under the returned taskId. The lists of workflows and makers are built once,
 * when the routes are registered. Who draws in real time is remembered in memory only and read
 * whenever a task is sent.
 */
import { streamSSE } from 'hono/streaming';
import * as v from 'valibot';
import { preparePictureProcess } from '../pictureJobs.ts';
import { badRequest, bodyOf, fileNotFound, ok, originOf, queryOf, Refusal } from '../reply.ts';
import type { Family } from '../service.ts';
import { readWorkflows, serverMaker } from './generationServer.ts';
import { localMaker } from './localMaker.ts';
import { TaskProblem, Tasks, type Maker, type TaskAction } from './tasks.ts';
import { localWorkflows } from './workflows.ts';

const key = v.pipe(v.string(), v.maxLength(200));
/** The app sends 1360 at most. */
const side = v.pipe(v.number(), v.integer(), v.minValue(1), v.maxValue(2048));
/**
 * Limits what reaches the makers. The clientNonce identifies a request, so that a repeated one
 * gets the task that exists already.
 */
const taskSchema = v.object({
  objectKey: key,
  workflowId: v.string(),
  clientNonce: v.pipe(v.string(), v.minLength(8), v.maxLength(64)),
  params: v.object({
    prompt: v.optional(v.pipe(v.string(), v.maxLength(5000)), ''),
    width: side,
    height: side,
    /** Workflows call it `denoise`, makers `strength`: how much of the picture may change. */
    cfgScale: v.pipe(v.number(), v.minValue(0), v.maxValue(1)),
    maskObjectKey: v.optional(key),
    referenceImage: v.optional(v.object({ objectKeys: v.pipe(v.array(key), v.maxLength(9)) }), {
      objectKeys: [],
    }),
  }),
});
const fileSchema = v.object({ contentType: v.picklist(['image/png', 'image/webp', 'image/jpeg']) });
const realtimeSchema = v.object({ enabled: v.boolean(), workflowId: v.string() });
const fileNameSchema = v.object({ fileName: v.string() });

/** Proxies and the app take a silent stream for a broken one. */
const pingInterval = 15_000;

/**
 * Turns drawings into pictures. With the settings AI_SERVER (an address) and AI_WORKFLOWS (a folder), a generation
 * server offers its workflows, too. One with the id of a local workflow replaces that.
 */
export const ai: Family = ({ store, users, uploads, sessions }, { members, guests }) => {
  const address = process.env.AI_SERVER?.replace(/\/$/, '');
  const folder = process.env.AI_WORKFLOWS;
  const remote = address && folder ? readWorkflows(folder) : [];
  const isRemote = (id: string) => remote.some(({ workflow }) => workflow.id === id);
  const local = localWorkflows.filter(({ id }) => !isRemote(id));
  const workflows = [...local, ...remote.map(({ workflow }) => workflow)];
  // Has an entry for each workflow in the list above, so whatever is offered can also be made.
  // Without an address, remote is empty, so address! is never undefined where it is used.
  const makers = new Map<string, Maker>([
    ...local.map(({ id }) => [id, localMaker] as const),
    ...remote.map(({ workflow, template }) => [workflow.id, serverMaker(address!, template)] as const),
  ]);
  const tasks = new Tasks();
  /** Users who have turned on the real-time mode. */
  const drawingLive = new Set<number>();

  store.migrate('ai');
  users.onEnd((userId) => store.run('delete from ai_generated where user_id = ?', userId));

  members
    .get('/comfy/workflows', (context) => ok(context, { items: workflows }))
    .post('/comfy/upload-url', async (context) => {
      const { contentType } = await bodyOf(context, fileSchema);
      return ok(context, uploads.ticket(context, 'sent', context.var.userId, contentType));
    })
    .post('/comfy/realtime', async (context) => {
      // In this mode the app sends many small tasks, the first one right away.
      const { enabled } = await bodyOf(context, realtimeSchema);
      if (enabled) {
        drawingLive.add(context.var.userId);
        preparePictureProcess();
      } else drawingLive.delete(context.var.userId);
      return ok(context);
    })
    .post('/comfy/tasks', async (context) => {
      const { objectKey, workflowId, clientNonce, params } = await bodyOf(context, taskSchema);
      const { userId } = context.var;
      const maker = makers.get(workflowId);
      if (!maker) throw badRequest('该模型已不可用，请重新选择');
      // Names are resolved while the request is still open. A file that can't be found for this
      // user is answered with an error, and no task starts.
      const fileOf = (name: string) => {
        const path = uploads.fileOf(name, userId);
        if (path === undefined) throw fileNotFound();
        return path;
      };
      // isLive is fixed here: switching the mode later doesn't change a task that has been sent.
      const job = {
        workflowId,
        prompt: params.prompt.trim(),
        strength: params.cfgScale,
        size: { width: params.width, height: params.height },
        picture: fileOf(objectKey),
        mask: params.maskObjectKey === undefined ? undefined : fileOf(params.maskObjectKey),
        references: params.referenceImage.objectKeys.map(fileOf),
        isLive: drawingLive.has(userId),
      };
      // Taken now, because the action may run after this request has been answered.
      const origin = originOf(context);
      const action: TaskAction = async (onProgress, signal) => {
        const result = await uploads.saveAiPicture(userId, await maker(job, onProgress, signal));
        // Only pictures from the generation server are recorded. The last part of the path is
        // kept, c.png for a/b/c.png, since aigc-info looks them up by file name.
        if (isRemote(workflowId)) {
          store.run('insert into ai_generated values (?, ?)', result.split('/').at(-1)!, userId);
        }
        return uploads.urlAt(origin, result);
      };
      try {
        // The two places are queued apart, so a generation server that hangs doesn't hold up local
        // tasks.
        const place = isRemote(workflowId) ? 'remote' : 'local';
        return ok(context, { taskId: tasks.start(userId, clientNonce, action, place) });
      } catch (error) {
        // Tasks refuses a user who has too many unfinished ones, which becomes status 429. Other
        // errors pass unchanged.
        throw error instanceof TaskProblem ? new Refusal(429, error.message) : error;
      }
    })
    .get('/comfy/aigc-info', (context) => {
      const { fileName } = queryOf(context, fileNameSchema);
      // A name that is unknown or belongs to somebody else finds no row, and the answer is null.
      const isGenerated = store.get(
        'select 1 from ai_generated where file_name = ? and user_id = ?',
        fileName,
        context.var.userId,
      );
      const label = { Label: '1', ContentProducer: 'Zenvo', ProduceID: fileName };
      return ok(context, isGenerated ? { AIGC: label } : null);
    });

  // The readers of streams see only the HTTP status, not the envelope.
  guests.get('/comfy/stream/sse', (context) => {
    let userId: number;
    try {
      userId = sessions.userId(context);
    } catch (error) {
      throw error instanceof Refusal ? new Refusal(error.code, error.message, 401) : error;
    }
    // A lastEventId in the query wins over the header.
    const { taskId = '', lastEventId = context.req.header('Last-Event-ID') ?? '' } = context.req.query();
    return streamSSE(context, async (stream) => {
      // A line that begins with a colon is a comment in an event stream, so readers ignore it.
      const ping = setInterval(() => void stream.write(': ping\n\n'), pingInterval);
      // streamSSE closes the stream as soon as this callback returns, so the promise keeps it open
      // until the task ends or the reader leaves.
      await new Promise<void>((resolve) => {
        // The latest write. The end of the task waits for it, or the stream could close before the
        // final event is out.
        let last: Promise<unknown> = Promise.resolve();
        const stop = tasks.follow(
          userId,
          taskId,
          lastEventId,
          (event) => {
            last = stream.writeSSE({ data: JSON.stringify(event) });
          },
          () => void last.then(() => resolve()),
        );
        // Without this, a reader who leaves early would stay subscribed, and the pings would go on
        // until the task ends.
        stream.onAbort(() => {
          stop();
          resolve();
        });
      });
      clearInterval(ping);
    });
  });
};
