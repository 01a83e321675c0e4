import { randomUUID } from 'node:crypto';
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

type News<Event = TaskEvent> = Event extends TaskEvent ? Omit<Event, 'eventId'> : never;

interface Task {
  readonly id: string;
  readonly userId: number;
  readonly nonce: string;
  readonly events: TaskEvent[];
  readonly listeners: Set<(event: TaskEvent) => void>;
  readonly ending: AbortController;
  readonly work: (onProgress: (part: number) => void, signal: AbortSignal) => Promise<string>;
  readonly place: Place;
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

/**
 * Tasks wait here for their turn, and tell whoever follows them what becomes of them. People take turns,
 * so who sends many keeps nobody else waiting.
 */
export class Tasks {
  readonly #tasks = new Map<string, Task>();
  readonly #queue: Task[] = [];
  /** When each person last had a turn. */
  readonly #turns = new Map<number, number>();
  readonly #busy = new Set<Place>();

  /** Answers the task's id; the same for a request that is sent again. `work` answers where the picture lies. */
  start(userId: number, nonce: string, work: Task['work'], place: Place = 'here'): string {
    const known = [...this.#tasks.values()].find((task) => task.userId === userId && task.nonce === nonce);
    if (known) return known.id;
    const own = this.#queue.filter((task) => task.userId === userId);
    if (own.length >= mostOfOne || this.#queue.length >= longestQueue)
      throw new TaskProblem('前面还有任务，请稍候');
    const task: Task = {
      id: randomUUID(),
      userId,
      nonce,
      work,
      place,
      events: [],
      listeners: new Set(),
      ending: new AbortController(),
      isOver: false,
      leaving: undefined,
    };
    this.#tasks.set(task.id, task);
    setTimeout(() => this.#tasks.delete(task.id), remembered).unref();
    this.#queue.push(task);
    this.#awaitListener(task);
    void this.#next(place);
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
    task.leaving = setTimeout(() => {
      const index = this.#queue.indexOf(task);
      if (index >= 0) this.#queue.splice(index, 1);
      this.#end(task, 'TASK_ABANDONED', '任务已取消');
    }, patience).unref();
  }

  #end(task: Task, errorCode: string, errorMsg: string): void {
    task.ending.abort();
    this.#tell(task, { errorCode, errorMsg });
  }

  async #next(place: Place): Promise<void> {
    if (this.#busy.has(place)) return;
    const turnOf = (task: Task) => this.#turns.get(task.userId) ?? 0;
    const [task] = this.#queue
      .filter((waiting) => waiting.place === place)
      .toSorted((one, other) => turnOf(one) - turnOf(other));
    if (!task) return;
    this.#queue.splice(this.#queue.indexOf(task), 1);
    this.#turns.set(task.userId, performance.now());
    this.#busy.add(place);
    const limit = setTimeout(
      () => this.#end(task, 'TASK_TIMEOUT', '生成超时，请稍后重试'),
      longestWork,
    ).unref();
    try {
      this.#tell(task, { status: 'running', progress: 0 });
      const onProgress = (progress: number) => this.#tell(task, { status: 'running', progress });
      const outputUrl = await task.work(onProgress, task.ending.signal);
      this.#tell(task, { status: 'completed', outputUrl });
    } catch (error) {
      if (!(error instanceof TaskProblem) && !task.ending.signal.aborted) console.error('AI task', error);
      const errorMsg = error instanceof TaskProblem ? error.message : '画面处理失败，请重试';
      this.#tell(task, { errorCode: 'TASK_FAILED', errorMsg });
    }
    clearTimeout(limit);
    this.#busy.delete(place);
    void this.#next(place);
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
