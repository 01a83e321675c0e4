import type { Work } from './works.ts';

/** What the person has done with a work, and how often others have. */
export interface WorkInteractionState {
  readonly liked: boolean;
  readonly likeCount: number;
  readonly commentCount: number;
  /** What the service has said last; `liked` and `likeCount` are what the person sees. */
  readonly confirmedLiked: boolean;
  readonly confirmedLikeCount: number;
  /** "uncertain": the like is kept here, and waits until the service can be asked. */
  readonly likeSyncPhase: 'idle' | 'syncing' | 'uncertain';
  /** When the person has last changed the like, and when the service's word was last taken over. */
  readonly localRevision: number;
  readonly serverRevision: number;
}

/** What a record of the service says of a work. */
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

/** The count that the person sees: the service's, with their own like where that doesn't have it yet. */
export function withOwnLike(entry: WorkInteractionState): WorkInteractionState {
  const { liked, confirmedLiked, confirmedLikeCount } = entry;
  const own = liked === confirmedLiked ? 0 : liked ? 1 : -1;
  return { ...entry, likeCount: Math.max(0, confirmedLikeCount + own) };
}

/** An older answer, or one that a running request will overtake, changes nothing; a waiting like goes on waiting. */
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
