import type { Work } from './works.ts';

/** Likes and comments of one work. */
export interface WorkInteractionState {
  readonly liked: boolean;
  readonly likeCount: number;
  readonly commentCount: number;
  /** The service's latest answer; `liked` and `likeCount` are what the user sees. */
  readonly confirmedLiked: boolean;
  readonly confirmedLikeCount: number;
  /** "uncertain": the like is queued until the service can be reached. */
  readonly likeSyncPhase: 'idle' | 'syncing' | 'uncertain';
  /** When the user last changed the like, and when the service's state was last taken over. */
  readonly localRevision: number;
  readonly serverRevision: number;
}

export type WorkCounts = Pick<Work, 'liked' | 'likeCount' | 'collected' | 'collectCount' | 'commentCount'>;

export function entryOf({
  liked,
  likeCount,
  commentCount,
}: Pick<WorkCounts, 'liked' | 'likeCount' | 'commentCount'>): WorkInteractionState {
  return {
    liked,
    likeCount,
    commentCount,
    confirmedLiked: liked,
    confirmedLikeCount: likeCount,
    likeSyncPhase: 'idle',
    localRevision: 0,
    serverRevision: 0,
  };
}

/** Counts the user's own like if the service doesn't know it yet. */
export function withOwnLike(entry: WorkInteractionState): WorkInteractionState {
  const { liked, confirmedLiked, confirmedLikeCount } = entry;
  const own = liked === confirmedLiked ? 0 : liked ? 1 : -1;
  return { ...entry, likeCount: Math.max(0, confirmedLikeCount + own) };
}

/** Ignores answers that are stale or about to be overtaken. A queued like stays queued. */
export function mergeLike(
  entry: WorkInteractionState,
  said: Pick<WorkCounts, 'liked' | 'likeCount'>,
  requested: number,
): WorkInteractionState {
  const isOlder = requested < Math.max(entry.localRevision, entry.serverRevision);
  if (isOlder || entry.likeSyncPhase === 'syncing') return entry;
  const isWaiting = entry.likeSyncPhase === 'uncertain' && said.liked !== entry.liked;
  return withOwnLike({
    ...entry,
    liked: isWaiting ? entry.liked : said.liked,
    confirmedLiked: said.liked,
    confirmedLikeCount: said.likeCount,
    likeSyncPhase: isWaiting ? 'uncertain' : 'idle',
    serverRevision: requested,
  });
}
