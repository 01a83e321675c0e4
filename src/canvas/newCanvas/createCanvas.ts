import { container } from '../../core/state.ts';
import { compositionPageUiProvider } from '../../features/studio/pageUi.ts';
import { createAndOpenCanvas, nextCanvasName } from '../documents/canvasLifecycle.ts';
import type { Size } from '../layers/layerRecord.ts';
import { showCreationModePicker } from './CreationModePicker.tsx';

export const unnamedCanvas = '未命名画布';

interface WantedCanvas extends Size {
  readonly name?: string;
  /** Where it was asked for, in the reports. */
  readonly source: string;
}

/** Asks for the mode of a new canvas, creates it and has the studio open it; unless the person thinks better of it. */
export async function createCanvasInMode(
  { name = '', ...wanted }: WantedCanvas,
  options: { readonly switchToStudio: boolean },
): Promise<void> {
  const creationMode = await showCreationModePicker();
  if (!creationMode) return;
  const pageUi = container.controller(compositionPageUiProvider);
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
