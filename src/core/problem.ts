import { isStoreFull } from './files.ts';

/**
 * What has gone wrong, in words for the person, such as what is wrong with a file that they have brought in. It may come
 * from a worker, and then only its name is left of its class.
 */
export class Problem extends Error {
  override readonly name = 'Problem';

  static is(error: unknown): error is Error {
    return error instanceof Error && error.name === 'Problem';
  }
}

/** What the person reads; nothing where only the log understands it. */
export function wordsOf(error: unknown): string | undefined {
  if (Problem.is(error) && error.message) return error.message;
  return isStoreFull(error) ? '存储空间不足，请清理空间后重试' : undefined;
}
