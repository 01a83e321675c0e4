import { container } from '../../core/state.ts';
import { wait } from '../../core/wait.ts';
import { createCanvasDocument, nextCanvasName, type NewCanvas } from '../documents/canvasLifecycle.ts';
import type { CanvasDocumentMeta } from '../documents/canvasList.ts';
import { showCreationModePicker } from './CreationModePicker.tsx';
import { openStudio } from './pageLinks.ts';
import { studioPageUiProvider } from './pageUi.ts';

export const unnamedCanvas = '未命名画布';

/** Asks for the creation mode, then creates the canvas and opens it in the studio. */
export async function createCanvasInMode(
  { name = '', ...wanted }: Omit<NewCanvas, 'name' | 'creationMode'> & { readonly name?: string },
  options: { readonly switchToStudio: boolean },
): Promise<void> {
  const creationMode = await showCreationModePicker();
  if (!creationMode) return;
  const pageUi = container.controller(studioPageUiProvider);
  pageUi.setCreatingCanvas(true);
  try {
    const given = name.trim();
    const isNamed = given !== '' && given !== unnamedCanvas;
    await createAndOpenCanvas(
      { ...wanted, creationMode, name: isNamed ? given : await nextCanvasName() },
      options,
    );
  } finally {
    pageUi.setCreatingCanvas(false);
  }
}

/** Lets the studio settle before the canvas grows out of it. */
const switchDelayMs = 280;

export async function createAndOpenCanvas(
  wanted: NewCanvas,
  { switchToStudio }: { readonly switchToStudio: boolean },
): Promise<CanvasDocumentMeta> {
  if (switchToStudio) {
    openStudio();
    await wait(switchDelayMs);
  }
  const meta = await createCanvasDocument(wanted);
  container.controller(studioPageUiProvider).requestStudioCanvasOpen(meta.id);
  return meta;
}
