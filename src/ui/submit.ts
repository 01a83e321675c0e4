import { StateError } from '../core/container.ts';
import { repeatTime } from '../core/doubleTap.ts';
import { AppLogger } from '../core/log.ts';
import { Problem, userMessage } from '../core/problem.ts';
import { container } from '../core/state.ts';
import type { ApiResult } from '../data/repository.ts';
import { currentPage, loadingProvider, showLoading } from './loading.tsx';
import { showOverlayToast } from './notices.tsx';

/** Ends a submission with words for the person. */
export class Refusal extends Problem {}

/** Whether the service has said that there is no such thing, or not for this person. */
export const isNotFound = (error: unknown) => error instanceof Refusal && error.cause === 404;

const signedOut = new StateError('The session has ended');

/** What the service has answered. Where it refuses, the submission ends with its words, or with the given ones. */
export function dataOf<T>(result: ApiResult<T>, problem?: string): T {
  if (result.success) return result.data;
  throw result.errorKind === 'cancelled'
    ? signedOut
    : new Refusal(result.message || problem, { cause: result.code });
}

interface Submission {
  /** What the person reads where nothing says better what has failed. */
  readonly problem: string;
  /** Stands on the screen meanwhile. */
  readonly waiting?: string | undefined;
  /** Leaves the screen alone: another app has the word. */
  readonly isQuiet?: boolean;
}

let lastQuiet = -Infinity;

/** Nothing keeps a second tap from the screen meanwhile. */
function isRepeated(): boolean {
  const now = performance.now();
  if (now - lastQuiet < repeatTime) return true;
  lastQuiet = now;
  return false;
}

/**
 * Does what the person has asked for: keeps them waiting, takes a second tap for the first, and tells what has failed.
 * Answers nothing where it wasn't done. Who leaves the page meanwhile hears no more of it, but it goes on.
 *
 *   const token = await submit({ waiting: '验证中...', problem: '验证失败' }, async () => dataOf(await verify(code)));
 *   if (token && page.isOpen) …
 */
export async function submit<T>(
  { problem, waiting, isQuiet = false }: Submission,
  action: () => Promise<T>,
): Promise<T | undefined> {
  if (isQuiet ? isRepeated() : container.read(loadingProvider)) return undefined;
  const page = currentPage();
  const endWaiting = isQuiet ? undefined : showLoading(waiting);
  try {
    return await action();
  } catch (error) {
    if (error === signedOut) return undefined;
    const message = userMessage(error) ?? problem;
    if (error instanceof Refusal) AppLogger.warning(`[submit] ${problem}: ${message}`);
    else AppLogger.error(`[submit] ${problem}`, error);
    if (page?.isOpen !== false) showOverlayToast(message);
    return undefined;
  } finally {
    endWaiting?.();
  }
}
