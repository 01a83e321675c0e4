import { container } from '../../../core/state.ts';
import { useValue } from '../../../ui/hooks.ts';
import { currentLayout, useLayout } from '../../../ui/theme.ts';
import { isInPlace, placeDocument } from '../placeDocument.ts';
import type { Drawing } from '../drawing.ts';
import { useShortcuts } from '../shortcuts.ts';
import { useDrawing, type DeskTool } from '../tool.ts';
import { ViewHand } from './ViewHand.tsx';
import { ViewStatus } from './ViewStatus.tsx';

/** Moves, rotates and zooms the document with keys and mouse. Fingers on the canvas don't need this tool. */
export const viewTool: DeskTool = { name: 'view', Overlay, Controls };

function fit({ engine, document, toolbox }: Drawing): void {
  const { x, y, width } = placeDocument(currentLayout(), document, container.read(toolbox).panelInsets);
  engine.tell('view', 'show', { x, y }, width);
}

function Overlay() {
  const drawing = useDrawing();
  const { engine } = drawing;
  const { temporaryTool } = useValue(drawing.toolbox);
  const toolbox = container.controller(drawing.toolbox);
  const zoom = (factor: number) => {
    const middle = { x: innerWidth / 2, y: innerHeight / 2 };
    engine.tell('view', 'move', middle, middle, factor, 0);
  };
  useShortcuts(
    {
      'mod+0': () => fit(drawing),
      'mod+=': () => zoom(1.25),
      'mod+-': () => zoom(0.8),
    },
    {
      ' ': (isHeld) => toolbox.holdTemporaryTool('move', isHeld),
      r: (isHeld) => toolbox.holdTemporaryTool('turn', isHeld),
    },
  );
  return (
    (temporaryTool === 'move' || temporaryTool === 'turn') && (
      <ViewHand engine={engine} action={temporaryTool} />
    )
  );
}

function Controls() {
  const drawing = useDrawing();
  const { document } = drawing;
  const shown = useValue(drawing.viewport);
  const place = placeDocument(useLayout(), document, useValue(drawing.toolbox).panelInsets);
  const isFitted = !shown || isInPlace(shown, document, place);
  return <ViewStatus shown={shown} isFitted={isFitted} onFit={() => fit(drawing)} />;
}
