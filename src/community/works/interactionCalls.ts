import { asJsonMap } from '../../core/json.ts';
import { BaseRepository, type ApiResult } from '../../data/repository.ts';

/** How something is after it was turned over, as far as the service tells. */
export interface InteractionToggleResult {
  readonly active: boolean | undefined;
  readonly count: number | undefined;
}

function readInteractionToggleResult(data: unknown): InteractionToggleResult {
  const reply = asJsonMap(data) ?? { active: data };
  const counts = [reply.likeCount, reply.collectCount, reply.count];
  return {
    active: typeof reply.active === 'boolean' ? reply.active : undefined,
    count: counts.find((count) => typeof count === 'number'),
  };
}

const interactions = '/api/v1/community/interactions';

/** Both calls turn over what is there. */
class InteractionCalls extends BaseRepository {
  like(targetId: number, target: 'work' | 'comment') {
    const body = { targetId, targetType: target === 'work' ? 1 : 2 };
    return this.post(`${interactions}/like`, readInteractionToggleResult, body);
  }

  collect(targetId: number) {
    return this.post(`${interactions}/collect`, readInteractionToggleResult, { targetId });
  }
}

export const InteractionRepository = new InteractionCalls();

/**
 * Turns something over until it is as the person wants it: the service doesn't hear what that is, and another tab or
 * device may have been quicker.
 */
export async function turnTo(
  wanted: boolean,
  turn: () => Promise<ApiResult<InteractionToggleResult>>,
): Promise<ApiResult<InteractionToggleResult>> {
  const result = await turn();
  const isMissed = result.success && result.data.active === !wanted;
  return isMissed ? turn() : result;
}
