import { currentUserIdProvider } from '../../../account/session/authController.ts';
import { followControllerProvider } from '../../../community/people/follow.ts';
import { nextRevision } from '../../../community/revisions.ts';
import { interactionControllerProvider } from '../../../community/works/interactions.ts';
import { WorkRepository, type Work, type WorkViewModel } from '../../../community/works/works.ts';
import { parseDateTime } from '../../../core/format.ts';
import { parseIntLenient, textOrEmpty, type JsonMap } from '../../../core/json.ts';
import type { AsyncValue } from '../../../core/container.ts';
import { AppLogger } from '../../../core/log.ts';
import { Problem, userMessage } from '../../../core/problem.ts';
import { AsyncController, container, controllerProvider, family } from '../../../core/state.ts';
import { dataOf, isNotFound } from '../../../data/repository.ts';
import { displayAuthorName } from '../../../data/user.ts';

/** Whether a work is deleted, withdrawn or not visible. Some servers only say so in the message. */
export const isWorkGone = (error: unknown) =>
  isNotFound(error) || /删除|不存在|下架/.test(userMessage(error) ?? '');

const place = '[作品详情][WorkDetailController._loadDetail]';

class WorkDetailController extends AsyncController<Work> {
  readonly #id: string;

  constructor(id: string) {
    super();
    this.#id = id;
  }

  override build(): AsyncValue<Work> {
    // The answer depends on who is signed in.
    this.ref.watch(currentUserIdProvider);
    return super.build();
  }

  protected override async load(): Promise<Work> {
    if (!/^\d{1,16}$/.test(this.#id)) {
      AppLogger.warning(`${place} 作品ID无效: ${this.#id}`);
      throw new Problem('无效的作品 ID');
    }
    const requested = nextRevision();
    const result = await WorkRepository.fetchWorkDetail(Number(this.#id), { isView: true });
    if (!result.success) {
      AppLogger.warning(`${place} 加载失败，作品ID: ${this.#id}，原因: ${result.message || '未知'}`);
    }
    const { work, liked, collected, followed } = dataOf(result, '加载失败');
    // Before the work renders, so that its buttons are right from the start.
    container
      .controller(interactionControllerProvider)
      .seedFromWorks([{ ...work, liked, collected }], requested, { isDetail: true });
    container
      .controller(followControllerProvider)
      .seedFromPeople([{ id: work.userId, followState: followed ? 'followed' : 'none' }], requested);
    return work;
  }

  protected override isGone(error: unknown): boolean {
    return isWorkGone(error);
  }
}

export const workDetailControllerProvider = family((id: string) =>
  controllerProvider(`workDetailControllerProvider(${id})`, () => new WorkDetailController(id)),
);

export interface WorkContentBlock {
  readonly text?: string | undefined;
  readonly imageUrl?: string | undefined;
  /** Width divided by height, if known. */
  readonly aspectRatio?: number | undefined;
  readonly isZenvaAi: boolean;
}

/** Made from the tapped card until the work has loaded. */
export interface WorkView {
  readonly id: string;
  readonly title: string;
  readonly summary: string;
  readonly blocks: readonly WorkContentBlock[];
  readonly coverUrl: string;
  readonly authorId: number;
  readonly authorName: string;
  readonly authorAvatar: string;
  readonly work: Work | undefined;
}

export const titleWhileLoading = '加载中...';

export function viewOf(id: string, work: Work | undefined, preview: WorkViewModel | undefined): WorkView {
  return {
    id,
    title: work?.title ?? preview?.title ?? titleWhileLoading,
    summary: work?.summary ?? '',
    blocks: blocksOf(work, preview),
    coverUrl: work?.coverUrl ?? preview?.coverUrl ?? '',
    authorId: work?.userId ?? preview?.authorId ?? 0,
    authorName: work ? displayAuthorName(work.author) : (preview?.authorName ?? 'Zenvo创作者'),
    authorAvatar: (work ? work.author?.avatar : preview?.authorAvatarUrl) ?? '',
    work,
  };
}

function blocksOf(work: Work | undefined, preview: WorkViewModel | undefined): readonly WorkContentBlock[] {
  const source = work ?? preview;
  if (!source) return [];
  if (source.contentBlocks.length > 0) return readContentBlocks(source.contentBlocks);
  const urls = work && work.resourceUrls.length > 0 ? work.resourceUrls : [source.coverUrl ?? ''];
  const pictures = urls
    .filter((url) => url !== '')
    .map((imageUrl, index) => ({
      imageUrl,
      isZenvaAi: false,
      aspectRatio: index === 0 ? ratioOf(source.coverWidth, source.coverHeight) : undefined,
    }));
  return work?.description ? [...pictures, { text: work.description, isZenvaAi: false }] : pictures;
}

/** Sorted as the author arranged them. */
function readContentBlocks(blocks: readonly JsonMap[]): readonly WorkContentBlock[] {
  return blocks
    .toSorted((one, other) => (parseIntLenient(one.sort) ?? 0) - (parseIntLenient(other.sort) ?? 0))
    .map((block) => ({
      ...(block.type === 2
        ? {
            imageUrl: textOrEmpty(block.imageUrl) || undefined,
            aspectRatio: ratioOf(Number(block.coverWidth), Number(block.coverHeight)),
          }
        : { text: textOrEmpty(block.text) }),
      isZenvaAi: block.isZenvaAi === true,
    }));
}

function ratioOf(width: number, height: number): number | undefined {
  return width > 0 && height > 0 ? width / height : undefined;
}

/** The publishing time, or the creation time of unpublished works. */
export const timeOf = (work: Work) => parseDateTime(work.publishedAt ?? work.createdAt);
