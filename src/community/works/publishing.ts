import { currentUserIdProvider } from '../../account/session/authController.ts';
import { TrackingService } from '../../core/analytics.ts';
import { AppEvent, AppEventBus } from '../../core/events.ts';
import { isLocalFile, readFile } from '../../core/files.ts';
import { debugPrint } from '../../core/log.ts';
import { Problem, userMessage } from '../../core/problem.ts';
import { container, Controller, controllerProvider } from '../../core/state.ts';
import { isCutOffAfter, isOffline, networkControllerProvider, whenReachable } from '../../data/network.ts';
import { dataOf, isLostFile, isNotFound, networkErrorMessage } from '../../data/repository.ts';
import { sendAll, UploadService } from '../../data/upload.ts';
import type { OpenDraft } from '../drafts.ts';
import {
  imagesOf,
  isImage,
  publishBodyOf,
  updateBodyOf,
  toDraftPayload,
  type ImageBlock,
  type Post,
  type PublishBlock,
} from './post.ts';
import { WorkRepository } from './works.ts';

/*
 * Sends posts in the background. The draft stays open until the service has the work, so whatever ends the app, the
 * post and everything already uploaded are still there.
 */

/** The post being sent, or just sent. */
export interface PublishTask {
  readonly title: string;
  /** A URL, or the path of a file on this device. */
  readonly cover: string | undefined;
  readonly status: 'uploading' | 'publishing' | 'success' | 'failed';
  /** 0 to 1. */
  readonly progress: number;
  readonly uploadedCount: number;
  readonly imageCount: number;
  readonly errorMessage?: string;
}

export function publishStatusText({ status, uploadedCount, imageCount }: PublishTask): string {
  if (status === 'uploading') return `作品发布中（${uploadedCount}/${imageCount}），请不要离开Zenvo`;
  return { publishing: '正在提交作品...', success: '发布成功', failed: '发布失败' }[status];
}

/** How long a success stays on screen. */
const successTimeMs = 3000;

interface Job {
  readonly draft: OpenDraft;
  post: Post;
  /** An earlier attempt may have reached the service, perhaps with other content. */
  readonly wasSentBefore: boolean;
}

class PublishTaskManager extends Controller<PublishTask | undefined> {
  #job: Job | undefined;

  override build(): PublishTask | undefined {
    const { ref } = this;
    ref.watch(currentUserIdProvider);
    // After signing out, the draft waits for its owner.
    ref.onDispose(() => void this.#job?.draft.leave());
    return undefined;
  }

  get isBusy(): boolean {
    return this.state?.status === 'uploading' || this.state?.status === 'publishing';
  }

  /** Sends a post and takes over its draft. An earlier failed post goes back to the drafts. */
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

  /** Saves a failed post as a draft. */
  async dismiss(): Promise<void> {
    if (this.isBusy) return;
    const failed = this.state?.status === 'failed' ? this.#job : undefined;
    this.#job = undefined;
    this.state = undefined;
    await failed?.draft.save(toDraftPayload(failed.post));
    await failed?.draft.close();
  }

  async #run(job: Job, isSecondUpload = false): Promise<void> {
    const { ref } = this;
    try {
      await this.#upload(job);
      if (!ref.isCurrent) return;
      this.state = { ...taskOf(job.post), status: 'publishing' };
      // The request id must be stored before sending, so that a retry from another tab is recognised.
      await job.draft.flush();
      const workId = await send(job);
      if (!ref.isCurrent) return;
      await this.#finish(job, workId);
    } catch (error) {
      if (!ref.isCurrent) return;
      if (isLostFile(error) && !isSecondUpload) {
        job.post = { ...job.post, blocks: job.post.blocks.map(withoutUpload) };
        return this.#run(job, true);
      }
      debugPrint(`[PublishTaskManager] 发布失败: ${String(error)}`);
      reportRoles(job.post, job.post.editingWorkId, 'publish_failed');
      const waits = await isCutOffAfter(error);
      if (!ref.isCurrent) return;
      const isDeviceOffline = isOffline(container.read(networkControllerProvider));
      const errorMessage = waits
        ? `${isDeviceOffline ? '网络已断开' : '服务暂时连接不上'}，恢复后会自动继续`
        : (userMessage(error) ?? networkErrorMessage(error));
      this.state = { ...taskOf(job.post), status: 'failed', errorMessage };
      if (!waits) return;
      await whenReachable();
      if (ref.isCurrent && this.#job === job) this.retry();
    }
  }

  /** Uploads missing pictures. If one fails, the others are still uploaded. */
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
    }, successTimeMs);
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

const withoutUpload = (block: PublishBlock): PublishBlock =>
  isImage(block) && isLocalFile(block.imagePath)
    ? { ...block, imageUrl: undefined, objectKey: undefined }
    : block;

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

/** Posts can't change these, but services expect the keys. */
const unchanged = {
  coverUrl: null,
  resourceUrls: null,
  coverObjectKey: null,
  resourceObjectKeys: null,
  videoUrl: null,
  categoryId: null,
  isZenvaAi: null,
};

/** Resolves to the work's id. */
async function send(job: Job): Promise<number> {
  const { editingWorkId } = job.post;
  const update = (id: number) => WorkRepository.updateWork(id, { ...unchanged, ...updateBodyOf(job.post) });
  if (editingWorkId !== undefined) {
    const changed = await update(editingWorkId);
    if (!isNotFound(changed)) {
      dataOf(changed, '编辑失败');
      return editingWorkId;
    }
    // The work was deleted meanwhile: publish the post as a new one.
    job.post = { ...job.post, editingWorkId: undefined };
  }
  const workId = dataOf(await WorkRepository.publishWork(publishBodyOf(job.post)), '发布失败');
  // An earlier attempt may have published older content.
  if (job.wasSentBefore) dataOf(await update(workId), '编辑失败');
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

/** Fires when a new or edited work has reached the service. */
export const workPublished = new AppEvent<{
  readonly workId: number;
  readonly publishedAt: Date;
  readonly isEdit: boolean;
}>('WorkPublishedEvent');

/** Tells lists to reload a work that may have changed on the service. */
export const workSyncRequested = new AppEvent<{ readonly workId: number }>('WorkSyncRequestedEvent');

/** Fires when sending starts: the home page then shows the latest works, where the post will appear. */
export const latestFeedRequested = new AppEvent('LatestFeedRequestedEvent');
