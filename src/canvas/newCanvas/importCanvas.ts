import { fileExtension } from '../../core/files.ts';
import { container } from '../../core/state.ts';
import { currentPage } from '../../ui/loading.tsx';
import { codeLoader } from '../../ui/onDemand.tsx';
import { submit } from '../../ui/submit.ts';
import type { ImportRequest } from '../documents/files/importFile.ts';
import { openStudio } from './pageLinks.ts';
import { studioPageUiProvider } from './pageUi.ts';

export const importedExtensions: readonly string[] = ['.zenva', '.psd'];

export const canImport = (name: string) => importedExtensions.includes(fileExtension(name));

const loadImport = codeLoader(() => import('../documents/files/importFile.ts'));

/**
 * Creates a canvas from a file and opens it in the studio. If that fails, a toast says why. Large files take minutes, so
 * going back ends the import.
 */
export async function importAndOpenCanvas(
  file: ImportRequest,
  { switchToStudio = false } = {},
): Promise<void> {
  const canvasId = await submit({ waiting: '正在导入...', problem: '导入失败，请重试' }, async () => {
    const { runImportRequest } = await loadImport();
    return untilLeft((signal) => runImportRequest(file, signal));
  });
  if (canvasId === undefined) return;
  if (switchToStudio) openStudio();
  container.controller(studioPageUiProvider).requestStudioCanvasOpen(canvasId);
}

/** Resolves to undefined if the user goes back before the work is done. The page stays open. */
async function untilLeft<T>(work: (signal: AbortSignal) => Promise<T>): Promise<T | undefined> {
  const leaving = new AbortController();
  const left = new Promise<undefined>((resolve) => {
    leaving.signal.addEventListener('abort', () => resolve(undefined));
  });
  const release = currentPage()?.addLeaveGuard(() => {
    leaving.abort();
    return false;
  });
  return Promise.race([work(leaving.signal), left]).finally(release);
}
