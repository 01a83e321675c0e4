import { currentUserIdProvider } from '../account/session/authController.ts';
import { canImport, importAndOpenCanvas } from '../canvas/newCanvas/importCanvas.ts';
import { fileExtension, fileName, removeFile } from '../core/files.ts';
import { incomingFiles, type OpenedFile } from '../core/host/incomingFiles.ts';
import { AppLogger } from '../core/log.ts';
import { container } from '../core/state.ts';
import { showErrorToast, showFailure } from '../ui/notices.tsx';
import { codeLoader } from '../ui/onDemand.tsx';

/** The system may pass the same file twice within this time. */
const duplicateWindowMs = 2000;

const place = (method: string) => `[系统打开文件][${method}]`;

/** Imports the canvases and brushes that people open with the app, one file at a time. */
class IncomingFiles {
  #last = { key: '', time: -Infinity };
  #isBusy = false;
  /** The latest file that arrived during an import. Earlier ones are dropped. */
  #next: OpenedFile | undefined;

  /** Call it once the session is known. */
  async init(): Promise<void> {
    incomingFiles.answer({ onIncomingFile: (file) => void this.handle(file) });
    try {
      const pending = await incomingFiles.call('getPending');
      if (pending) await this.handle(pending);
    } catch (error) {
      AppLogger.error(`${place('init')}:读取冷启动 pending 失败`, error);
    }
  }

  async handle(file: OpenedFile): Promise<void> {
    const key = `${file.path}|${file.name}`;
    const now = performance.now();
    if (key === this.#last.key && now - this.#last.time <= duplicateWindowMs) return;
    this.#last = { key, time: now };
    if (this.#next) forget(this.#next);
    this.#next = file;
    if (this.#isBusy) return;
    this.#isBusy = true;
    while (this.#next) {
      const current: OpenedFile = this.#next;
      this.#next = undefined;
      await open(current);
      forget(current);
    }
    this.#isBusy = false;
  }
}

export const IncomingFileService = new IncomingFiles();

async function open({ path, name: given }: OpenedFile): Promise<void> {
  // Some apps pass on names without an extension.
  const name = given ? given + (fileExtension(given) ? '' : fileExtension(path)) : fileName(path);
  const hasBrushes = fileExtension(name) === '.qtm';
  if (!hasBrushes && !canImport(name)) showErrorToast('无法识别的文件类型');
  else if (container.read(currentUserIdProvider) === undefined) showErrorToast('请先登录后再打开文件');
  else if (hasBrushes) await importBrushes(path);
  else await importAndOpenCanvas({ path, name }, { switchToStudio: true });
}

const loadBrushImport = codeLoader(() => import('../features/studio/importBrushes.ts'));

async function importBrushes(path: string): Promise<void> {
  try {
    await (await loadBrushImport()).importOpenedBrushes(path);
  } catch (error) {
    showFailure('导入笔刷失败', error);
  }
}

function forget({ path }: OpenedFile): void {
  removeFile(path).catch(() => undefined);
}
