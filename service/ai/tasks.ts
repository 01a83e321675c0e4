import { randomUUID } from 'node:crypto';
import { Turns } from '../turns.ts';
import type { Size } from './pictures/planes.ts';

/** One picture to be made. All places are paths of files. */
export interface Job {
  readonly workflowId: string;
  readonly prompt: string;
  /** How much of the picture may change, 0 to 1. */
  readonly strength: number;
  readonly size: Size;
  readonly picture: string;
  readonly mask: string | undefined;
  readonly references: readonly string[];
  /** Made after each stroke: what is missing yet may come with the next. */
  readonly isLive: boolean;
}

/** Who makes pictures: the arithmetic on this machine, or a generation server. It ends early when the signal says so. */
export type Maker = (
  job: Job,
  onProgress: (part: number) => void,
  signal: AbortSignal,
) => Promise<Uint8Array>;

/** Where tasks are worked on: each place has one at a time, and a slow server keeps nobody here waiting. */
type Place = 'here' | 'server';

/** Ends a task with words for the person. */
export class TaskProblem extends Error {}

export type TaskEvent = { readonly eventId: string } & (
  | { readonly status: 'running'; readonly progress: number }
  | { readonly status: 'completed'; readonly outputUrl: string }
  | { readonly errorCode: string; readonly errorMsg: string }
);

/** Answers where the picture lies. */
export type Work = (onProgress: (part: number) => void, signal: AbortSignal) => Promise<string>;

type News<Event = TaskEvent> = Event extends TaskEvent ? Omit<Event, 'eventId'> : never;

interface Task {
  readonly id: string;
  readonly userId: number;
  readonly nonce: string;
  readonly events: TaskEvent[];
  readonly listeners: Set<(event: TaskEvent) => void>;
  readonly ending: AbortController;
  hasBegun: boolean;
  isOver: boolean;
  leaving: NodeJS.Timeout | undefined;
}

/** Nobody waits for a task that has had no listener for so long; the app comes back after 1, 2 and 4 seconds. */
const patience = 10_000;
/** Shorter than the app would wait for any. */
const longestWork = 4 * 60_000;
/** Longer than that. */
const remembered = 10 * 60_000;
const longestQueue = 30;
/** So many of them may be one person's, who has some devices, and ends some runs. */
const mostOfOne = 4;

/** Tasks wait here for their turn, and tell whoever follows them what becomes of them. */
export class Tasks {
  readonly #tasks = new Map<string, Task>();
  readonly #turns: Readonly<Record<Place, Turns>> = { here: new Turns(1), server: new Turns(1) };

  /** Answers the task's id; the same for a request that is sent again. */
  start(userId: number, nonce: string, work: Work, place: Place = 'here'): string {
    const all = [...this.#tasks.values()];
    const known = all.find((task) => task.userId === userId && task.nonce === nonce);
    if (known) return known.id;
    const waiting = all.filter((task) => !task.hasBegun && !task.isOver);
    const own = waiting.filter((task) => task.userId === userId);
    if (own.length >= mostOfOne || waiting.length >= longestQueue)
      throw new TaskProblem('前面还有任务，请稍候');
    const task: Task = {
      id: randomUUID(),
      userId,
      nonce,
      events: [],
      listeners: new Set(),
      ending: new AbortController(),
      hasBegun: false,
      isOver: false,
      leaving: undefined,
    };
    this.#tasks.set(task.id, task);
    setTimeout(() => this.#tasks.delete(task.id), remembered).unref();
    this.#awaitListener(task);
    void this.#turns[place].take(userId, () => this.#run(task, work));
    return task.id;
  }

  /** Tells all that came after an event, and what comes; `onEnd` follows the last one. */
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
    // The end is told again to whoever has missed what followed it.
    for (const event of task.isOver ? task.events.slice(-1) : task.events.slice(last + 1)) onEvent(event);
    if (task.isOver) {
      onEnd();
      return () => undefined;
    }
    const listener = (event: TaskEvent) => {
      onEvent(event);
      if (task.isOver) onEnd();
    };
    clearTimeout(task.leaving);
    task.listeners.add(listener);
    return () => {
      task.listeners.delete(listener);
      if (task.listeners.size === 0 && !task.isOver) this.#awaitListener(task);
    };
  }

  #awaitListener(task: Task): void {
    clearTimeout(task.leaving);
    task.leaving = setTimeout(() => this.#end(task, 'TASK_ABANDONED', '任务已取消'), patience).unref();
  }

  #end(task: Task, errorCode: string, errorMsg: string): void {
    task.ending.abort();
    this.#tell(task, { errorCode, errorMsg });
  }

  async #run(task: Task, work: Work): Promise<void> {
    if (task.isOver) return;
    task.hasBegun = true;
    const limit = setTimeout(
      () => this.#end(task, 'TASK_TIMEOUT', '生成超时，请稍后重试'),
      longestWork,
    ).unref();
    try {
      this.#tell(task, { status: 'running', progress: 0 });
      const onProgress = (progress: number) => this.#tell(task, { status: 'running', progress });
      this.#tell(task, { status: 'completed', outputUrl: await work(onProgress, task.ending.signal) });
    } catch (error) {
      if (!(error instanceof TaskProblem) && !task.ending.signal.aborted) console.error('AI task', error);
      const errorMsg = error instanceof TaskProblem ? error.message : '画面处理失败，请重试';
      this.#tell(task, { errorCode: 'TASK_FAILED', errorMsg });
    }
    clearTimeout(limit);
  }

  #tell(task: Task, news: News): void {
    if (task.isOver) return;
    const event = { eventId: String(task.events.length + 1), ...news };
    task.isOver = !('progress' in news);
    task.events.push(event);
    if (task.isOver) clearTimeout(task.leaving);
    for (const listener of task.listeners) listener(event);
  }
}
