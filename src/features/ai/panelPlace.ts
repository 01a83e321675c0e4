import { useEffect, useState } from 'react';
import { waitingEditorOf } from '../../ai/externalApply.ts';
import type { Drawing } from '../../canvas/desk/drawing.ts';
import { container, Controller, controllerProvider } from '../../core/state.ts';
import { useValue } from '../../ui/hooks.ts';
import { currentLayout, unfocus, useLayout } from '../../ui/theme.ts';

/** Whether the panel beside the canvas is open, for all canvases. `undefined` until the user opens or closes it. */
class SideController extends Controller<boolean | undefined> {
  override build(): boolean | undefined {
    return undefined;
  }

  set(isOpen: boolean): void {
    this.state = isOpen;
  }
}

const sideProvider = controllerProvider('aiPanelExpanded', () => new SideController());

const isOpenByDefault = ({ app }: Drawing) => app.pageKind === 'own';

/** On tablets, the panel is beside the canvas. On phones, it covers a part of it. */
export function usePanelPlace(drawing: Drawing): { readonly isBeside: boolean; readonly isOpen: boolean } {
  const isBeside = useLayout().isExpanded;
  const isOpenBeside = useValue(sideProvider) ?? isOpenByDefault(drawing);
  const isOpenAbove = useValue(drawing.toolbox).panels.open.includes('ai');
  return { isBeside, isOpen: isBeside ? isOpenBeside : isOpenAbove };
}

/** Whether the canvas was opened to make a picture for another screen. */
export function useIsForOtherScreen({ document: { canvasId } }: Drawing): boolean {
  const [isForOther, setIsForOther] = useState(false);
  useEffect(() => {
    waitingEditorOf(canvasId).then(
      (editor) => setIsForOther(editor !== undefined),
      () => undefined,
    );
  }, [canvasId]);
  return isForOther;
}

export function showPanel(drawing: Drawing, isOpen: boolean): void {
  if (currentLayout().isExpanded) {
    if (!isOpen) unfocus();
    container.controller(sideProvider).set(isOpen);
    return;
  }
  const toolbox = container.controller(drawing.toolbox);
  if (toolbox.state.panels.open.includes('ai') !== isOpen) toolbox.togglePanel('ai');
}
