import * as v from 'valibot';
import { currentUserIdProvider } from '../../account/session/authController.ts';
import { AppEvent } from '../../core/events.ts';
import { parseIntLenient, textOrEmpty, type JsonMap } from '../../core/json.ts';
import { container } from '../../core/state.ts';
import { validHttpUrl } from '../../data/imageUrl.ts';
import { BaseRepository, parseDone, type ApiResult, type Paging } from '../../data/repository.ts';
import { flag, integer, jsonMap, listOf, optionalText, requiredInteger } from '../../data/schema.ts';
import { displayAuthorName, userBriefSchema } from '../../data/user.ts';

const tagSchema = v.pipe(
  jsonMap,
  v.transform((tag) => ({
    id: parseIntLenient(tag.id),
    name: textOrEmpty(tag.name),
    isTrending: tag.isTrending === true,
    isApproved: tag.auditStatus === 1,
  })),
);

const workSchema = v.object({
  id: requiredInteger,
  userId: requiredInteger,
  /** 2 is a video. */
  type: requiredInteger,
  title: v.string(),
  description: optionalText,
  summary: optionalText,
  displaySummary: optionalText,
  coverUrl: v.string(),
  coverWidth: integer,
  coverHeight: integer,
  resourceUrls: listOf(v.string()),
  /** Texts (type 1) and pictures (type 2) in reading order. */
  contentBlocks: listOf(jsonMap),
  videoUrl: optionalText,
  categoryId: integer,
  visibility: v.nullish(requiredInteger, 1),
  viewCount: integer,
  likeCount: integer,
  commentCount: integer,
  collectCount: integer,
  recommendWeight: integer,
  hashtags: listOf(v.string()),
  tags: listOf(tagSchema),
  createdAt: v.string(),
  updatedAt: v.string(),
  aiUsed: flag,
  isZenvaAi: flag,
  originalityType: v.nullish(requiredInteger, 1),
  sourceAuthor: optionalText,
  allowAiTraining: flag,
  allowDownload: flag,
  downloadWatermark: v.nullish(v.boolean(), true),
  sourceDeclared: flag,
  /** 0 under review, 1 published, 2 rejected. */
  auditStatus: integer,
  auditReason: optionalText,
  publishedAt: optionalText,
  pinned: flag,
  violationNotice: optionalText,
  hasPendingRevision: flag,
  shouldHighlight: flag,
  liked: flag,
  collected: flag,
  author: v.nullish(userBriefSchema, null),
  roleIds: listOf(v.string()),
  /** Parsed by the views that show role cards. */
  roles: listOf(jsonMap),
});

/** A published work. All endpoints send the same fields. */
export type Work = Readonly<v.InferOutput<typeof workSchema>>;

export const parseWork = (data: unknown): Work => v.parse(workSchema, data);

/** Carries the work's id. */
export const workDeleted = new AppEvent<number>('WorkDeletedEvent');

const detailSchema = v.object({ work: workSchema, liked: flag, collected: flag, followed: flag });

type GetWorkResponse = Readonly<v.InferOutput<typeof detailSchema>>;

const works = '/api/v1/community/works';
const users = '/api/v1/community/users';

/** How long the editor may reuse a loaded work. */
const reusedForMs = 20_000;

class WorkCalls extends BaseRepository {
  readonly #recentDetails = new Map<string, Promise<ApiResult<GetWorkResponse>>>();

  /** The recommended works, or those of one tag in the order of `sort`. */
  fetchWorksFeed({ cursor, limit, ...query }: Paging & { readonly tagId?: number; readonly sort?: number }) {
    return this.getPage(`${works}/feed`, parseWork, { cursor, limit }, query);
  }

  fetchFollowFeed(page: Paging) {
    return this.getPage(`${works}/follow-feed`, parseWork, page);
  }

  fetchLatestFeed(page: Paging) {
    return this.getPage(`${works}/latest-feed`, parseWork, page);
  }

  /** Pass `isView` when somebody opens the work: the service counts that. */
  fetchWorkDetail(id: number, { isView = false } = {}) {
    const query = isView ? undefined : { view: false };
    return this.get(`${works}/${id}`, (data): GetWorkResponse => v.parse(detailSchema, data), query);
  }

  /** Like `fetchWorkDetail`, but reuses an answer from the last seconds. */
  fetchWorkDetailCached(id: number): Promise<ApiResult<GetWorkResponse>> {
    const key = `${container.read(currentUserIdProvider)}/${id}`;
    const recent = this.#recentDetails.get(key);
    if (recent) return recent;
    const asked = this.fetchWorkDetail(id);
    const forget = () => this.#recentDetails.delete(key);
    this.#recentDetails.set(key, asked);
    void asked.then(({ success }) => success || forget());
    setTimeout(forget, reusedForMs);
    return asked;
  }

  /** Pinned works first, then the latest. The author also gets hidden ones. */
  fetchUserWorks(userId: number, page: Paging) {
    return this.getPage(`${users}/${userId}/works`, parseWork, page);
  }

  /** Only works for the signed-in user. */
  fetchLikedWorks(userId: number, page: Paging) {
    return this.getPage(`${users}/${userId}/likes`, parseWork, page, { type: 1 });
  }

  /** Only works for the signed-in user. */
  fetchCollectedWorks(userId: number, page: Paging) {
    return this.getPage(`${users}/${userId}/collects`, parseWork, page);
  }

  pinWork(id: number, pinned: boolean) {
    return this.post(`${works}/${id}/pin`, parseDone, { pinned }, { changes: `work ${id}` });
  }

  searchTags(keyword: string) {
    const query = { type: 'tag', keyword, limit: 10 };
    const parse = (data: unknown) => v.parse(v.object({ tags: listOf(tagSchema) }), data).tags;
    return this.get('/api/v1/community/search', parse, query);
  }

  /** Resolves to the new work's id, or to that of the work the same request created before. */
  publishWork(body: JsonMap) {
    const parse = (data: unknown) => v.parse(v.object({ id: requiredInteger }), data).id;
    return this.post(`${works}/publish`, parse, body);
  }

  async updateWork(id: number, body: JsonMap) {
    const result = await this.put(`${works}/${id}`, parseDone, body);
    this.#recentDetails.clear();
    return result;
  }

  async deleteOwnWork(id: number) {
    const changes = `work ${id}`;
    const result = await this.post(`${works}/${id}/delete-own`, parseDone, undefined, { changes });
    this.#recentDetails.clear();
    return result;
  }
}

export const WorkRepository = new WorkCalls();

/** The data of a work card. */
export interface WorkViewModel extends CardTag, RecommendStamp {
  readonly id: string;
  readonly coverUrl: string | undefined;
  readonly coverWidth: number;
  readonly coverHeight: number;
  readonly title: string;
  readonly authorId: number;
  readonly authorName: string;
  readonly authorAvatarUrl: string | null;
  readonly likeCount: number;
  readonly isLiked: boolean;
  readonly isVideo: boolean;
  /** Shows the label of role files, which only videos have. */
  readonly showUpgradeTag: boolean;
  readonly contentBlocks: readonly JsonMap[];
  readonly auditStatus: number;
  readonly shouldHighlight: boolean;
  readonly isPinned: boolean;
  /** The publishing time, or the creation time of unpublished works. */
  readonly displayTime: string;
}

interface CardTag {
  readonly tag?: string;
  readonly tagId?: number | undefined;
  readonly isTrendingTag: boolean;
}

/** The source of a recommended card, for analytics. */
interface RecommendStamp {
  readonly requestId?: string;
  readonly recommendPosition?: number;
  readonly recommendSource?: string;
}

export function toWorkCard(work: Work, stamp: RecommendStamp = {}): WorkViewModel {
  const picture = work.contentBlocks.find((block) => block.type === 2);
  const hasSize = work.coverWidth !== 0 && work.coverHeight !== 0;
  const sized = hasSize || work.contentBlocks.length === 0 ? work : picture;
  const covers = [work.coverUrl, picture?.imageUrl, ...work.resourceUrls];
  return {
    id: String(work.id),
    coverUrl: covers.map(validHttpUrl).find((url) => url !== undefined),
    coverWidth: parseIntLenient(sized?.coverWidth) ?? 0,
    coverHeight: parseIntLenient(sized?.coverHeight) ?? 0,
    title: work.title,
    authorId: work.userId,
    authorName: displayAuthorName(work.author),
    authorAvatarUrl: work.author?.avatar ?? null,
    likeCount: work.likeCount,
    isLiked: work.liked,
    isVideo: work.type === 2,
    showUpgradeTag: work.type === 2,
    ...cardTag(work),
    contentBlocks: work.contentBlocks,
    auditStatus: work.auditStatus,
    shouldHighlight: work.shouldHighlight,
    isPinned: work.pinned,
    displayTime: work.publishedAt ?? work.createdAt,
    ...stamp,
  };
}

/** The first approved tag, else the first one the author typed. */
function cardTag(work: Work): CardTag {
  const approved = work.tags.find(({ isApproved }) => isApproved);
  if (approved?.name) {
    return { tag: approved.name, tagId: approved.id, isTrendingTag: approved.isTrending };
  }
  const typed = work.hashtags.map((tag) => tag.trim()).find((tag) => tag !== '');
  return { ...(typed !== undefined && { tag: typed }), isTrendingTag: false };
}
