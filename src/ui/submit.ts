import { repeatMs } from '../core/doubleTap.ts';
import { AppLogger } from '../core/log.ts';
import { Problem, userMessage } from '../core/problem.ts';
import { container } from '../core/state.ts';
import { signedOut } from '../data/repository.ts';
import { currentPage, loadingProvider, showLoading } from './loading.tsx';
import { showOverlayToast } from './notices.tsx';

interface Submission {
  /** Shown if the error has no message for the user. */
  readonly problem: string;
  /** Shown during the submission. */
  readonly waiting?: string | undefined;
  /** Shows no loading indicator, for example because another app opens. */
  readonly isQuiet?: boolean;
}

let lastQuiet = -Infinity;

/** Without a loading indicator, the second tap of a double tap would submit again. */
function isRepeated(): boolean {
  const now = performance.now();
  if (now - lastQuiet < repeatMs) return true;
  lastQuiet = now;
  return false;
}

/**
 * Runs an action that the user has started. Shows a loading indicator, ignores double taps, and tells the user if the
 * action fails. Resolves to undefined if it wasn't done. If the user leaves the page, the action continues, but a
 * failure is only logged.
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
    if (Problem.is(error) && !error.cause) AppLogger.warning(`[submit] ${problem}: ${message}`);
    else AppLogger.error(`[submit] ${problem}`, error);
    if (page?.isOpen !== false) showOverlayToast(message);
    return undefined;
  } finally {
    endWaiting?.();
  }
}
