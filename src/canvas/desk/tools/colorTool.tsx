import { rgbFromColor } from '../../../core/format.ts';
import { container } from '../../../core/state.ts';
import { useValue } from '../../../ui/hooks.ts';
import { ColorPanel } from '../../page/ColorPanel.tsx';
import { ColorButton } from '../../page/ToolCapsule.tsx';
import type { Drawing } from '../drawing.ts';
import { useDrawing, type DeskTool, type PanelFrame } from '../tool.ts';

/** The colour that everything is painted in. Dragged onto the canvas, it fills an area. */
export const colorTool: DeskTool = { name: 'color', Button, Panel };

function Button() {
  const drawing = useDrawing();
  const { color } = useValue(drawing.brushes);
  const { aid, panels } = useValue(drawing.hands);
  return (
    <ColorButton
      color={color}
      isOn={aid === 'eyedropper' || panels.open.includes('color')}
      onTap={() => container.controller(drawing.hands).togglePanel('color')}
      onDrop={(x, y) => void pour(drawing, x, y)}
    />
  );
}

function Panel(frame: PanelFrame) {
  const { brushes } = useDrawing();
  const { color, recentColors } = useValue(brushes);
  const box = container.controller(brushes);
  return (
    <ColorPanel
      {...frame}
      color={color}
      recentColors={recentColors}
      onChange={(next) => box.setColor(next)}
      onPick={(next) => {
        box.setColor(next);
        box.rememberColor();
        frame.onClose();
      }}
    />
  );
}

/** Pours the colour out where it was dropped. On an empty layer, what other layers show makes the edges. */
async function pour({ engine, brushes }: Drawing, clientX: number, clientY: number): Promise<void> {
  const { left, top } = engine.view!.origin;
  const [x, y] = await engine.tools.view.toDocument(clientX - left, clientY - top);
  const { activeId, layers: stack } = await engine.tools.document.snapshot();
  const isEmpty = !stack.find(({ layer }) => layer.id === activeId)?.bounds;
  const color = rgbFromColor(container.read(brushes).color);
  await engine.tools.fill.fill(activeId, x, y, { color, tolerance: 32, growth: 0, seesAll: isEmpty });
}
