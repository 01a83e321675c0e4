import { Problem } from '../../../core/problem.ts';
import { fileExtension, fileName } from '../../../core/files.ts';
import { nextCanvasName } from '../canvasLifecycle.ts';
import { importProjectArchive } from './projectFile.ts';
import { importPsd } from './psdFile.ts';

export interface ImportRequest {
  readonly path: string;
  /** The original file name. */
  readonly name: string;
}

/** Creates a canvas from the file and resolves to its id. Errors say why a file can't be imported. */
export async function runImportRequest({ path, name }: ImportRequest, signal?: AbortSignal): Promise<string> {
  const extension = fileExtension(name);
  if (extension === '.zenva') return importProjectArchive(path, signal);
  if (extension !== '.psd') throw new Problem('请选择 *.zenva 或 *.psd 文件');
  const title = fileName(name).slice(0, -extension.length).trim();
  return importPsd(path, title || (await nextCanvasName()), signal);
}
