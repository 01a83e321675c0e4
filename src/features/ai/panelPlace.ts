import type { Drawing } from '../../canvas/desk/drawing.ts';
import { container, Controller, controllerProvider } from '../../core/state.ts';
import { useValue } from '../../ui/hooks.ts';
import { currentLayout, unfocus, useLayout } from '../../ui/theme.ts';

/** Whether it is open beside the canvas, on all canvases alike; nothing as long as nobody has opened or closed it. */
class SideController extends Controller<boolean | undefined> {
  override build(): boolean | undefined {
    return undefined;
  }

  set(isOpen: boolean): void {
    this.state = isOpen;
  }
}

const sideProvider = controllerProvider('aiPanelExpanded', () => new SideController());

const isOpenFirst = ({ app }: Drawing) => app.pageKind === 'own';

/** On tablets the panel lies beside the canvas; on phones it is one of those above it. */
export function usePanelPlace(drawing: Drawing): { readonly isBeside: boolean; readonly isOpen: boolean } {
  const isBeside = useLayout().isExpanded;
  const isOpenBeside = useValue(sideProvider) ?? isOpenFirst(drawing);
  const isOpenAbove = useValue(drawing.toolbox).panels.open.includes('ai');
  return { isBeside, isOpen: isBeside ? isOpenBeside : isOpenAbove };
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
