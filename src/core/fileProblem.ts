import { fullStoreProblem } from './files.ts';

/**
 * What is wrong with a file that somebody has brought in, in words for that person. It may come from a worker, and then
 * only its name is left of its class.
 */
export class FileProblem extends Error {
  override readonly name = 'FileProblem';

  static is(error: unknown): error is Error {
    return error instanceof Error && error.name === 'FileProblem';
  }
}

/** What the person reads; nothing where only the log understands it. */
export function fileProblemOf(error: unknown): string | undefined {
  if (FileProblem.is(error)) return error.message;
  return fullStoreProblem(error);
}
