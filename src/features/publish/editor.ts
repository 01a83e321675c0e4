import { requirePhoneBinding } from '../../account/phone/requirePhoneBinding.ts';
import { currentUserIdProvider, isLoggedIn } from '../../account/session/authController.ts';
import { EditedDraft } from '../../community/editedDraft.ts';
import { RoleCocreateSessionRepository } from '../../community/roles/cocreateSessions.ts';
import { RoleRepository } from '../../community/roles/roles.ts';
import {
  DraftStorage,
  emptyPost,
  hasDraftContent,
  imagesOf,
  isBlankText,
  isImage,
  postLimits,
  postOfWork,
  readDraftPayload,
  toDraftPayload,
  toLinkedRole,
  type CreationStatement,
  type ImageBlock,
  type LinkedRole,
  type Post,
  type PublishBlock,
  type PublishTag,
} from '../../community/works/post.ts';
import { latestFeedRequested, publishTaskManagerProvider } from '../../community/works/publishing.ts';
import { WorkRepository } from '../../community/works/works.ts';
import { TrackingService } from '../../core/analytics.ts';
import { AppEventBus } from '../../core/events.ts';
import { isLocalFile } from '../../core/files.ts';
import { AppLogger } from '../../core/log.ts';
import { userMessage } from '../../core/problem.ts';
import { container, Controller, controllerProvider } from '../../core/state.ts';
import type { PickedPicture } from '../../media/studioPicks.ts';
import { withMoved } from '../../ui/lineSorting.ts';
import { showOverlayToast } from '../../ui/notices.tsx';
import { dataOf, Refusal } from '../../ui/submit.ts';
import { fitText, withoutEmptyTexts, withTextsAround } from './blocks.ts';
import { examine, withOwnPictures } from './pictures.ts';
import { offerGhostDraftRecovery } from './unfinished.tsx';

/** What the editor opens with; a work wins over a draft, and a draft over pictures. */
export interface PublishStart {
  readonly items?: readonly PickedPicture[] | undefined;
  readonly draftId?: string | undefined;
  readonly workId?: number | undefined;
}

export interface PublishEditorState {
  readonly post: Post;
  readonly phase: 'loading' | 'ready' | 'failed';
  /** Why it couldn't be opened. */
  readonly failure?: string;
  /** The picture that is selected: it has room for text above and below. */
  readonly selectedId?: string | undefined;
  /** What is wrong with pictures, by the ids of their blocks. */
  readonly problems: Readonly<Record<string, string>>;
  readonly isSubmitting: boolean;
}

/** The post that is being written. It is kept as a draft with every change, from its first picture on. */
class PublishEditorController extends Controller<PublishEditorState> {
  readonly #draft = new EditedDraft();
  /** The draft is among the person's. */
  #isSaved = false;
  /** The person has had a hand in the post since it was opened. */
  #hasChanged = false;

  override build(): PublishEditorState {
    const { ref } = this;
    const userId = ref.watch(currentUserIdProvider);
    ref.onDispose(() => void this.#leave(userId));
    return { post: emptyPost, phase: 'loading', problems: {}, isSubmitting: false };
  }

  async start({ items = [], draftId, workId }: PublishStart): Promise<void> {
    const { ref } = this;
    this.state = { ...this.state, phase: 'loading', problems: {}, selectedId: undefined };
    const source = workId === undefined ? (draftId === undefined ? 'library' : 'draft') : 'work';
    TrackingService.track('publish_start', { source });
    try {
      // A first attempt may have left half of it.
      await this.discard();
      if (workId !== undefined) await this.#initFromWork(workId);
      else if (draftId !== undefined) await this.#loadLocalDraft(draftId);
      else {
        this.#show(await this.#openDraft());
        await this.insertPickedImages(items, 0);
      }
      if (ref.isCurrent) this.state = { ...this.state, phase: 'ready' };
    } catch (error) {
      AppLogger.error(`[发布编辑][PublishEditorController.start] 打开失败 source=${source}`, error);
      if (!ref.isCurrent) return;
      const failure = userMessage(error) ?? '内容没有打开，请重试';
      this.state = { ...this.state, phase: 'failed', failure };
    }
  }

  /**
   * Other pages have taken the place of all, as where a message was tapped: who is still there is asked about the post at
   * once, others at the next start.
   */
  async #leave(userId: number | undefined): Promise<void> {
    try {
      if (!(await this.#draft.leave())) return;
      if (isLoggedIn() && container.read(currentUserIdProvider) === userId) await offerGhostDraftRecovery();
    } catch (error) {
      AppLogger.warning(`[发布编辑][PublishEditorController.#leave] 留待下次启动: ${String(error)}`);
    }
  }

  /** What the post is, for those who choose its roles: the work, or the draft that was saved. */
  get draftLabel(): string | number | undefined {
    return this.state.post.editingWorkId ?? (this.#isSaved ? this.#draft.current?.id : undefined);
  }

  /** Whether leaving now would lose something. */
  get needsSaving(): boolean {
    const { post, phase } = this.state;
    const isNew = !this.#isSaved && post.editingWorkId === undefined;
    return phase === 'ready' && (this.#hasChanged || isNew) && hasDraftContent(post);
  }

  /** Puts the post among the drafts. */
  async saveLocalDraft(): Promise<void> {
    const draft = this.#draft.current!;
    await draft.save(toDraftPayload(await withOwnPictures(this.state.post, draft)));
    this.#isSaved = true;
    TrackingService.track('publish_draft');
  }

  /** Ends the editing: what isn't saved goes. */
  discard(): Promise<void> {
    return this.#draft.drop();
  }

  /** Hands the post to the task that sends it. Answers whether it has begun. */
  async submitPublish(): Promise<boolean> {
    const { ref } = this;
    if (this.state.isSubmitting || !(await requirePhoneBinding()) || !ref.isCurrent) return false;
    const problem = this.#problemOfPost();
    if (problem) {
      showOverlayToast(problem);
      return false;
    }
    this.state = { ...this.state, isSubmitting: true };
    try {
      const selected = this.state.post.linkedRoles.length;
      await this.#checkRoles();
      if (!ref.isCurrent || !this.#draft.current) return false;
      const removed = selected - this.state.post.linkedRoles.length;
      TrackingService.track('role_relation_validate_result', {
        work_id_draft: String(this.draftLabel ?? 'new'),
        selected_count: selected,
        removed_count: removed,
        error_code: removed > 0 ? 'role_state_changed' : null,
      });
      const tasks = container.controller(publishTaskManagerProvider);
      await this.#draft.handOn((draft) => tasks.start(draft, this.state.post));
      TrackingService.track('publish_submit');
      AppEventBus.fire(latestFeedRequested, undefined);
      return true;
    } finally {
      if (ref.isCurrent) this.state = { ...this.state, isSubmitting: false };
    }
  }

  change(changes: Partial<Post>): void {
    this.#replace(changes, true);
  }

  updateStatement(changes: Partial<CreationStatement>): void {
    this.change({ statement: { ...this.state.post.statement, ...changes } });
  }

  /** Shortens what would make the texts of all blocks too long. */
  updateBlockText(id: string, text: string): void {
    const { blocks } = this.state.post;
    const textContent = fitText(blocks, id, text);
    if (textContent !== text) showOverlayToast('字数已达上限');
    this.change({
      blocks: blocks.map((block) => (block.id === id && !isImage(block) ? { ...block, textContent } : block)),
    });
  }

  /** Selects a picture, and makes room for text above and below where there is none. */
  openImageSlots(id: string): void {
    this.tidyTextBlocks();
    const { blocks } = this.state.post;
    if (!blocks.some((block) => block.id === id)) return;
    this.#replace({ blocks: withTextsAround(blocks, id) });
    this.state = { ...this.state, selectedId: id };
  }

  /** Ends the selection, and takes away texts that were left empty. */
  tidyTextBlocks(): void {
    const { post, selectedId } = this.state;
    const blocks = withoutEmptyTexts(post.blocks);
    if (blocks.length < post.blocks.length) this.#replace({ blocks });
    if (selectedId !== undefined) this.state = { ...this.state, selectedId: undefined };
  }

  /** False where it is the last picture, which stays. */
  mayRemove(block: PublishBlock): boolean {
    const mayGo = !isImage(block) || imagesOf(this.state.post).length > 1;
    if (!mayGo) showOverlayToast('至少需要保留一张图片');
    return mayGo;
  }

  removeBlock(id: string): void {
    this.change({ blocks: this.state.post.blocks.filter((block) => block.id !== id) });
    this.tidyTextBlocks();
  }

  /** Puts a block where it is the one with this number. */
  moveBlock(id: string, to: number): void {
    this.change({ blocks: withMoved(this.state.post.blocks, id, to) });
  }

  addTag(tag: PublishTag): void {
    const { tags } = this.state.post;
    const isKnown = tags.some(({ id, name }) => id === tag.id && name === tag.name);
    if (!isKnown) this.change({ tags: [...tags, tag] });
  }

  /** Each once, and no more than a post may have. */
  setLinkedRoles(roles: readonly LinkedRole[]): void {
    const each = roles.filter(
      ({ roleId }, index) => roles.findIndex((other) => other.roleId === roleId) === index,
    );
    this.change({ linkedRoles: each.slice(0, postLimits.roles) });
  }

  get remainingImageSlots(): number {
    return Math.max(0, postLimits.images - imagesOf(this.state.post).length);
  }

  /** Takes in pictures, from this place on. They are copied first, so that nothing can take them away. */
  async insertPickedImages(picked: readonly PickedPicture[], at: number): Promise<void> {
    const { ref } = this;
    const taken = picked.slice(0, this.remainingImageSlots);
    const draft = this.#draft.current;
    if (!draft || taken.length === 0) return;
    const blocks = await Promise.all(
      taken.map(async ({ path, width, height, isZenvaAi = false, canvasId }): Promise<ImageBlock> => {
        const imagePath = await draft.keepFile(path);
        return {
          type: 'image',
          id: `img_${crypto.randomUUID()}`,
          imagePath,
          coverWidth: width,
          coverHeight: height,
          isZenvaAi,
          isFromStudio: canvasId !== undefined,
        };
      }),
    );
    if (!ref.isCurrent) return;
    const isFromStudio = blocks.some((block) => block.isFromStudio);
    const aiGenerated = this.state.post.aiGenerated || isFromStudio;
    this.change({ blocks: this.state.post.blocks.toSpliced(at, 0, ...blocks), aiGenerated });
    // At once: files that no record names are removed at the next start. A failure is in the log, and tried again.
    draft.flush().catch(() => undefined);
    void this.#examine(blocks);
    this.#linkCocreateRoles(taken);
  }

  #show(post: Post): void {
    this.state = { ...this.state, post };
    void this.#examine(imagesOf(post));
  }

  async #loadLocalDraft(draftId: string): Promise<void> {
    this.#show(await this.#openDraft(draftId));
    // All that has to be shown lies on the device: nobody waits for a slow line.
    void this.#checkRoles();
    void this.#refreshExpiredImageUrls();
  }

  async #initFromWork(workId: number): Promise<void> {
    const { work } = dataOf(await WorkRepository.fetchWorkDetailCached(workId));
    await this.#openDraft();
    this.#show(postOfWork(work));
  }

  /** Opens a new draft, or one that was saved, and answers its post as it was left. */
  async #openDraft(id?: string): Promise<Post> {
    const saved = id === undefined ? undefined : await DraftStorage.read(id);
    if (id !== undefined && !saved) throw new Refusal('草稿已不存在');
    const draft = await DraftStorage.open(id);
    if (!draft) throw new Refusal('这篇草稿正在别处编辑或发布，请稍后再打开');
    return this.#draft.begin(draft, async () => {
      const unfinished = await draft.unfinished();
      const content = unfinished ?? saved;
      this.#isSaved = saved !== undefined;
      this.#hasChanged = unfinished !== undefined;
      return content ? readDraftPayload(content) : emptyPost;
    });
  }

  /** Names the roles with which canvases of the post were begun, where that is still allowed. */
  #linkCocreateRoles(items: readonly PickedPicture[]): void {
    const begun = items.flatMap(({ canvasId }) => {
      const session = canvasId && RoleCocreateSessionRepository.sessionForCanvas(canvasId);
      return session && session.roleId ? { roleId: session.roleId, avatarUrl: '' } : [];
    });
    if (begun.length === 0) return;
    this.setLinkedRoles([...this.state.post.linkedRoles, ...begun]);
    void this.#checkRoles({ isQuiet: true });
  }

  /** Drops the roles that may not be named any more. Without an answer they stay: the service checks them again. */
  async #checkRoles({ isQuiet = false } = {}): Promise<void> {
    const { ref } = this;
    const before = this.state.post.linkedRoles;
    if (before.length === 0) return;
    const result = await RoleRepository.validateRoles(before.map(({ roleId }) => roleId));
    // The person may have chosen others meanwhile.
    if (!result.success || !ref.isCurrent || this.state.post.linkedRoles !== before) return;
    this.#replace({ linkedRoles: result.data.map(toLinkedRole) });
    if (result.data.length < before.length && !isQuiet) showOverlayToast('部分角色状态已变化，已自动移除');
  }

  /** Addresses of pictures may count for some time only; the work that is being edited has new ones. */
  async #refreshExpiredImageUrls(): Promise<void> {
    const { ref } = this;
    const { editingWorkId } = this.state.post;
    const isRemote = ({ imagePath }: ImageBlock) => !isLocalFile(imagePath);
    if (editingWorkId === undefined || !imagesOf(this.state.post).some(isRemote)) return;
    const result = await WorkRepository.fetchWorkDetail(editingWorkId);
    if (!result.success || !ref.isCurrent) return;
    const fresh = new Map(
      imagesOf(postOfWork(result.data.work)).map((image) => [image.objectKey, image.imageUrl]),
    );
    this.#replace({
      blocks: this.state.post.blocks.map((block) => {
        const url = isImage(block) && isRemote(block) && block.objectKey && fresh.get(block.objectKey);
        return url ? { ...block, imagePath: url, imageUrl: url } : block;
      }),
    });
  }

  /** Measures pictures, and finds what keeps them from being published, and whether an AI has made them. */
  async #examine(images: readonly ImageBlock[]): Promise<void> {
    const { ref } = this;
    for (const { id, imagePath, coverWidth, coverHeight } of images) {
      if (!isLocalFile(imagePath)) continue;
      const found = await examine(imagePath, coverWidth === undefined || coverHeight === undefined);
      if (!ref.isCurrent) return;
      if (found.problem) {
        this.state = { ...this.state, problems: { ...this.state.problems, [id]: found.problem } };
      }
      if (found.isAi && !this.state.post.aiGenerated) this.#replace({ aiGenerated: true });
      if (found.size) {
        const isMade = found.isAi && { isZenvaAi: true };
        const blocks = this.state.post.blocks.map((block) =>
          block.id === id ? { ...block, ...found.size, ...isMade } : block,
        );
        this.#replace({ blocks });
      }
    }
  }

  #problemOfPost(): string | undefined {
    const { post, problems } = this.state;
    const images = imagesOf(post);
    if (isBlankText(post.title)) return '请输入作品标题';
    if (images.length === 0) return '请至少保留一张图片';
    if (images.some(({ id }) => problems[id])) return '有图片无法发布，请删除或更换后再试';
    const isBusy = container.controller(publishTaskManagerProvider).isBusy;
    return isBusy ? '上一个作品还在发布，请稍候再试' : undefined;
  }

  /** Has the post outlive this tab. `isByPerson` where leaving it unsaved would lose something of theirs. */
  #replace(changes: Partial<Post>, isByPerson = false): void {
    const post = { ...this.state.post, ...changes };
    this.state = { ...this.state, post };
    this.#hasChanged ||= isByPerson;
    this.#draft.current?.write(hasDraftContent(post) ? toDraftPayload(post) : undefined);
  }
}

export const publishEditorControllerProvider = controllerProvider(
  'publishEditorControllerProvider',
  () => new PublishEditorController(),
  { lifetime: 'watched' },
);

export const editor = () => container.controller(publishEditorControllerProvider);
