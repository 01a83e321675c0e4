import { randomUUID } from 'node:crypto';
import { FairQueue } from '../fairQueue.ts';
import { logError } from '../log.ts';
import { minute } from '../times.ts';
import type { Size } from './pictures/planes.ts';

/** One picture to make. All pictures are paths of files. */
export interface Job {
  readonly workflowId: string;
  readonly prompt: string;
  /** How much of the picture may change, 0 to 1. */
  readonly strength: number;
  readonly size: Size;
  readonly picture: string;
  readonly mask: string | undefined;
  readonly references: readonly string[];
  /** Sent after each stroke, so an unfinished drawing isn't an error. */
  readonly isLive: boolean;
}

/** Makes pictures, either on this machine or on a generation server. Resolves to a PNG. */
export type Maker = (
  job: Job,
  onProgress: (part: number) => void,
  signal: AbortSignal,
) => Promise<Uint8Array>;

/** Each place runs one task at a time, so a slow server doesn't hold up local tasks. */
type Place = 'local' | 'remote';

/** Fails a task with a message for the user. */
export class TaskProblem extends Error {}

type TaskEvent = { readonly eventId: string } & (
  | { readonly status: 'running'; readonly progress: number }
  | { readonly status: 'completed'; readonly outputUrl: string }
  | { readonly errorCode: string; readonly errorMsg: string }
);

/** Resolves to the picture's address. */
export type TaskAction = (onProgress: (part: number) => void, signal: AbortSignal) => Promise<string>;

type NewEvent<Event = TaskEvent> = Event extends TaskEvent ? Omit<Event, 'eventId'> : never;

interface Task {
  readonly id: string;
  readonly userId: number;
  readonly nonce: string;
  readonly events: TaskEvent[];
  readonly listeners: Set<(event: TaskEvent) => void>;
  readonly controller: AbortController;
  hasBegun: boolean;
  isOver: boolean;
  abandonTimer: NodeJS.Timeout | undefined;
}

/** Cancels a task after this long without a listener. The app reconnects after 1, 2 and 4 seconds. */
const abandonTime = 10_000;
/** Shorter than the app's own timeout. */
const maxRunTime = 4 * minute;
/** For how long the events of a task can be read. */
const keepTime = 10 * minute;
const maxWaiting = 30;
/** A user may have several devices, and cancel and restart tasks. */
const maxWaitingOfUser = 4;

/** Queues tasks, and reports their progress to listeners. */
export class Tasks {
  readonly #tasks = new Map<string, Task>();
  readonly #queues: Readonly<Record<Place, FairQueue>> = {
    local: new FairQueue(1),
    remote: new FairQueue(1),
  };

  /** Returns the task's id. A repeated request, which has the same nonce, gets the same task. */
  start(userId: number, nonce: string, action: TaskAction, place: Place = 'local'): string {
    const all = [...this.#tasks.values()];
    const known = all.find((task) => task.userId === userId && task.nonce === nonce);
    if (known) return known.id;
    const waiting = all.filter((task) => !task.hasBegun && !task.isOver);
    const own = waiting.filter((task) => task.userId === userId);
    if (own.length >= maxWaitingOfUser || waiting.length >= maxWaiting)
      throw new TaskProblem('前面还有任务，请稍候');
    const task: Task = {
      id: randomUUID(),
      userId,
      nonce,
      events: [],
      listeners: new Set(),
      controller: new AbortController(),
      hasBegun: false,
      isOver: false,
      abandonTimer: undefined,
    };
    this.#tasks.set(task.id, task);
    setTimeout(() => this.#tasks.delete(task.id), keepTime).unref();
    this.#startAbandonTimer(task);
    void this.#queues[place].run(userId, () => this.#run(task, action));
    return task.id;
  }

  /** Reports all events after the given one, past and future, then calls `onEnd`. Returns a function to stop it. */
  follow(
    userId: number,
    id: string,
    lastEventId: string,
    onEvent: (event: TaskEvent) => void,
    onEnd: () => void,
  ): () => void {
    const task = this.#tasks.get(id);
    if (task?.userId !== userId) {
      onEvent({ eventId: '1', errorCode: 'TASK_NOT_FOUND', errorMsg: '任务已失效，请重新生成' });
      onEnd();
      return () => undefined;
    }
    const last = task.events.findIndex(({ eventId }) => eventId === lastEventId);
    // A finished task repeats its last event, in case the app has missed the answer.
    for (const event of task.isOver ? task.events.slice(-1) : task.events.slice(last + 1)) onEvent(event);
    if (task.isOver) {
      onEnd();
      return () => undefined;
    }
    const listener = (event: TaskEvent) => {
      onEvent(event);
      if (task.isOver) onEnd();
    };
    clearTimeout(task.abandonTimer);
    task.listeners.add(listener);
    return () => {
      task.listeners.delete(listener);
      if (task.listeners.size === 0 && !task.isOver) this.#startAbandonTimer(task);
    };
  }

  #startAbandonTimer(task: Task): void {
    clearTimeout(task.abandonTimer);
    task.abandonTimer = setTimeout(
      () => this.#end(task, 'TASK_ABANDONED', '任务已取消'),
      abandonTime,
    ).unref();
  }

  #end(task: Task, errorCode: string, errorMsg: string): void {
    task.controller.abort();
    this.#emit(task, { errorCode, errorMsg });
  }

  async #run(task: Task, action: TaskAction): Promise<void> {
    if (task.isOver) return;
    task.hasBegun = true;
    const limit = setTimeout(
      () => this.#end(task, 'TASK_TIMEOUT', '生成超时，请稍后重试'),
      maxRunTime,
    ).unref();
    try {
      this.#emit(task, { status: 'running', progress: 0 });
      const onProgress = (progress: number) => this.#emit(task, { status: 'running', progress });
      this.#emit(task, { status: 'completed', outputUrl: await action(onProgress, task.controller.signal) });
    } catch (error) {
      if (!(error instanceof TaskProblem) && !task.controller.signal.aborted) logError('AI task:', error);
      const errorMsg = error instanceof TaskProblem ? error.message : '画面处理失败，请重试';
      this.#emit(task, { errorCode: 'TASK_FAILED', errorMsg });
    }
    clearTimeout(limit);
  }

  #emit(task: Task, event: NewEvent): void {
    if (task.isOver) return;
    const numbered = { eventId: String(task.events.length + 1), ...event };
    task.isOver = !('progress' in event);
    task.events.push(numbered);
    if (task.isOver) clearTimeout(task.abandonTimer);
    for (const listener of task.listeners) listener(numbered);
  }
}
