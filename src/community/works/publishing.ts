import { currentUserIdProvider } from '../../account/session/authController.ts';
import { TrackingService } from '../../core/analytics.ts';
import { AppEvent, AppEventBus } from '../../core/events.ts';
import { isLocalFile, readFile } from '../../core/files.ts';
import { debugPrint } from '../../core/log.ts';
import { Problem, userMessage } from '../../core/problem.ts';
import { container, Controller, controllerProvider } from '../../core/state.ts';
import { isOffline, networkControllerProvider } from '../../data/network.ts';
import { networkErrorMessage } from '../../data/repository.ts';
import { sendAll, UploadService } from '../../data/upload.ts';
import { dataOf } from '../../ui/submit.ts';
import type { OpenDraft } from '../drafts.ts';
import { imagesOf, isImage, requestBodyOf, toDraftPayload, type ImageBlock, type Post } from './post.ts';
import { WorkRepository } from './works.ts';

/*
 * Sending a post to the service, while the person goes on using the app, and what other screens hear and show of it.
 * Its draft stays open until the service has the work: whatever ends the app meanwhile, the post is still there, with
 * all that was sent of it.
 */

/** The post on its way to the service, or the one that has just arrived. */
export interface PublishTask {
  readonly title: string;
  /** Its first picture: an address, or the path of a file on the device. */
  readonly cover: string | undefined;
  readonly status: 'uploading' | 'publishing' | 'success' | 'failed';
  /** From 0 to 1. */
  readonly progress: number;
  readonly uploadedCount: number;
  readonly imageCount: number;
  readonly errorMessage?: string;
}

/** What the person reads of it. */
export function publishStatusText({ status, uploadedCount, imageCount }: PublishTask): string {
  if (status === 'uploading') return `作品发布中（${uploadedCount}/${imageCount}），请不要离开Zenvo`;
  return { publishing: '正在提交作品...', success: '发布成功', failed: '发布失败' }[status];
}

/** For how long a success is shown, in milliseconds. */
const successTime = 3000;

interface Job {
  readonly draft: OpenDraft;
  post: Post;
  /** An earlier start of the app has sent it, perhaps with other content, and hasn't heard the answer. */
  readonly wasSentBefore: boolean;
}

class PublishTaskManager extends Controller<PublishTask | undefined> {
  #job: Job | undefined;
  /** What has failed for want of a line goes on by itself. */
  #waitsForLine = false;

  override build(): PublishTask | undefined {
    const { ref } = this;
    ref.watch(currentUserIdProvider);
    ref.listen(networkControllerProvider, (network) => {
      if (this.#waitsForLine && !isOffline(network)) this.retry();
    });
    // The draft of whoever has signed out waits for them.
    ref.onDispose(() => void this.#job?.draft.leave());
    return undefined;
  }

  get isBusy(): boolean {
    return this.state?.status === 'uploading' || this.state?.status === 'publishing';
  }

  /** Sends a post; its draft belongs to the task from now on. One that has failed before makes room for it. */
  async start(draft: OpenDraft, post: Post): Promise<void> {
    const { ref } = this;
    await this.dismiss();
    if (!ref.isCurrent) return draft.leave();
    const { requestId = crypto.randomUUID() } = post;
    this.#job = { draft, post: { ...post, requestId }, wasSentBefore: post.requestId !== undefined };
    void this.#run(this.#job);
  }

  retry(): void {
    if (this.#job && this.state?.status === 'failed') void this.#run(this.#job);
  }

  /** Puts what has failed among the drafts. */
  async dismiss(): Promise<void> {
    if (this.isBusy) return;
    const failed = this.state?.status === 'failed' ? this.#job : undefined;
    this.#job = undefined;
    this.#waitsForLine = false;
    this.state = undefined;
    await failed?.draft.save(toDraftPayload(failed.post));
    await failed?.draft.close();
  }

  async #run(job: Job): Promise<void> {
    const { ref } = this;
    this.#waitsForLine = false;
    try {
      await this.#upload(job);
      if (!ref.isCurrent) return;
      this.state = { ...taskOf(job.post), status: 'publishing' };
      // The service must know the request again, also after this tab has ended.
      await job.draft.flush();
      const workId = await send(job);
      if (!ref.isCurrent) return;
      await this.#finish(job, workId);
    } catch (error) {
      if (!ref.isCurrent) return;
      debugPrint(`[PublishTaskManager] 发布失败: ${String(error)}`);
      reportRoles(job.post, job.post.editingWorkId, 'publish_failed');
      this.#waitsForLine = isOffline(container.read(networkControllerProvider));
      const errorMessage = this.#waitsForLine
        ? '网络已断开，恢复后会自动继续'
        : (userMessage(error) ?? networkErrorMessage(error));
      this.state = { ...taskOf(job.post), status: 'failed', errorMessage };
    }
  }

  /** Sends the pictures that the service doesn't have yet. Where one fails, the others still go. */
  async #upload(job: Job): Promise<void> {
    const { ref } = this;
    const waiting = imagesOf(job.post).filter((image) => !isUp(image));
    const shares = new Map<string, number>();
    const show = () => {
      if (!ref.isCurrent) return;
      const task = taskOf(job.post);
      const sent = [...shares.values()].reduce((sum, share) => sum + share, 0);
      const progress = Math.min(1, (task.uploadedCount + sent) / task.imageCount);
      this.state = { ...task, progress };
    };
    const sendOne = async ({ id, imagePath }: ImageBlock) => {
      if (!ref.isCurrent) return;
      const file = await readFile(imagePath);
      if (!file) throw new Problem('有图片已不在设备上，请关闭后在草稿箱中重新编辑');
      const { fileUrl, objectKey } = await UploadService.uploadWorkImage(file, (share) => {
        shares.set(id, share);
        show();
      });
      if (!ref.isCurrent) return;
      shares.delete(id);
      const blocks = job.post.blocks.map((block) =>
        block.id === id && isImage(block) ? { ...block, imageUrl: fileUrl, objectKey } : block,
      );
      job.post = { ...job.post, blocks };
      job.draft.write(toDraftPayload(job.post));
      show();
    };
    job.draft.write(toDraftPayload(job.post));
    show();
    await sendAll(waiting, sendOne);
  }

  async #finish(job: Job, workId: number): Promise<void> {
    const { post, draft } = job;
    const isEdit = post.editingWorkId !== undefined;
    this.state = { ...taskOf(post), status: 'success' };
    AppEventBus.fire(workPublished, { workId, publishedAt: new Date(), isEdit });
    reportRoles(post, workId);
    setTimeout(() => {
      if (this.#job !== job) return;
      this.#job = undefined;
      this.state = undefined;
    }, successTime);
    await draft
      .remove()
      .catch((error: unknown) =>
        debugPrint(`[PublishTaskManager] 删除本地草稿失败（不影响发布）: ${String(error)}`),
      );
  }
}

export const publishTaskManagerProvider = controllerProvider(
  'publishTaskManagerProvider',
  () => new PublishTaskManager(),
);

const isUp = ({ imagePath, imageUrl }: ImageBlock) => imageUrl !== undefined || !isLocalFile(imagePath);

function taskOf(post: Post): PublishTask {
  const images = imagesOf(post);
  const uploadedCount = images.filter(isUp).length;
  return {
    title: post.title,
    cover: images[0]?.imagePath,
    status: 'uploading',
    progress: uploadedCount / images.length,
    uploadedCount,
    imageCount: images.length,
  };
}

/** Answers the id of the work. */
async function send(job: Job): Promise<number> {
  const { editingWorkId, requestId } = job.post;
  const body = requestBodyOf(job.post);
  if (editingWorkId !== undefined) {
    const changed = await WorkRepository.updateWork(editingWorkId, body);
    const isGone = !changed.success && changed.code === 404;
    if (!isGone) {
      dataOf(changed, '编辑失败');
      return editingWorkId;
    }
    // Its author has deleted it since: what was written to take its place is a work of its own.
    job.post = { ...job.post, editingWorkId: undefined };
  }
  const source = imagesOf(job.post).some(({ isFromStudio }) => isFromStudio) ? 'studio' : 'local';
  const published = await WorkRepository.publishWork({ ...body, type: 1, source, requestId });
  const workId = dataOf(published, '发布失败');
  // What the service has already may be older than the post.
  if (job.wasSentBefore) dataOf(await WorkRepository.updateWork(workId, body), '编辑失败');
  return workId;
}

function reportRoles({ linkedRoles }: Post, workId: number | undefined, errorCode?: string): void {
  if (linkedRoles.length === 0) return;
  TrackingService.track('role_relation_publish_result', {
    work_id: workId === undefined ? null : String(workId),
    role_count: linkedRoles.length,
    result: errorCode ? 'failed' : 'success',
    error_code: errorCode ?? null,
  });
}

/** The service has a work of the signed-in person: a new one, or changes to one. */
export const workPublished = new AppEvent<{
  readonly workId: number;
  readonly publishedAt: Date;
  readonly isEdit: boolean;
}>('WorkPublishedEvent');

/** What the service has of a work may have changed: lists that show it ask again. */
export const workSyncRequested = new AppEvent<{ readonly workId: number }>('WorkSyncRequestedEvent');

/** A post has been handed in: the home page shows the latest works, where it will appear. */
export const latestFeedRequested = new AppEvent('LatestFeedRequestedEvent');
