import { isStorageFull } from './files.ts';

/**
 * An error whose message is written for the user. No other error's text may reach the screen. Errors from a worker lose
 * their class on the way, so `Problem.is` goes by the name.
 */
export class Problem extends Error {
  override readonly name = 'Problem';
  /** For programs, such as the service's error code. */
  readonly code: number | string | undefined;

  constructor(message?: string, options: ErrorOptions & { readonly code?: Problem['code'] } = {}) {
    super(message, options);
    this.code = options.code;
  }

  static is(error: unknown): error is Problem {
    return error instanceof Error && error.name === 'Problem';
  }
}

/** The error's message for the user. If there is none, the screen shows its own. */
export function userMessage(error: unknown): string | undefined {
  if (Problem.is(error) && error.message) return error.message;
  return isStorageFull(error) ? '存储空间不足，请清理空间后重试' : undefined;
}
