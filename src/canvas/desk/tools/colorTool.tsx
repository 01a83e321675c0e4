import { rgbFromColor } from '../../../core/color.ts';
import { container } from '../../../core/state.ts';
import { wait } from '../../../core/wait.ts';
import { useValue } from '../../../ui/hooks.ts';
import { ColorPanel } from '../../controls/ColorPanel.tsx';
import { ColorButton } from '../../controls/ToolCapsule.tsx';
import type { Drawing } from '../drawing.ts';
import { useDrawing, type DeskTool, type PanelFrame } from '../tool.ts';
import { endTransform } from './transform.ts';

/** The current colour. Dragged onto the canvas, it fills an area. */
export const colorTool: DeskTool = { name: 'color', Button, Panel };

function Button() {
  const drawing = useDrawing();
  const { color } = useValue(drawing.brushes);
  const { temporaryTool, panels } = useValue(drawing.toolbox);
  return (
    <ColorButton
      color={color}
      isOn={temporaryTool === 'eyedropper' || panels.open.includes('color')}
      onTap={() => {
        endTransform(drawing);
        container.controller(drawing.toolbox).togglePanel('color');
      }}
      onDrop={(x, y) => container.controller(drawing.toolbox).enqueue(() => fillAt(drawing, x, y))}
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

/** The fill spreads in steps. Each one shows the area grown by so many pixels, or shrunk. */
const smallGrowth = { steps: [-30, -25, -20, -15, -11, -8, -5, -3, -1, 0, 2, 0], stepMs: 18 };
const largeGrowth = {
  steps: [-50, -49, -47, -44, -40, -36, -32, -28, -24, -20, -16, -12, -9, -6, -4, -2, -1, 1, 0],
  stepMs: 44,
};
const largeCanvas = 1_400_000;

/** Fills the area where the colour was dropped. On an empty layer, the other layers limit the area. */
async function fillAt(drawing: Drawing, clientX: number, clientY: number): Promise<void> {
  const { engine, brushes, document } = drawing;
  const { left, top } = engine.view!.origin;
  const [x, y] = await engine.tools.view.toDocument(clientX - left, clientY - top);
  const { activeId, layers: stack } = await engine.tools.document.snapshot();
  const isEmpty = !stack.find(({ layer }) => layer.id === activeId)?.bounds;
  const color = rgbFromColor(container.read(brushes).color);
  const fill = (growth: number) =>
    engine.tools.fill.fill(activeId, x, y, { color, tolerance: 32, growth, seesAll: isEmpty });
  const isLarge = document.width * document.height >= largeCanvas;
  const { steps, stepMs } = isLarge ? largeGrowth : smallGrowth;
  await engine.tools.fill.openPreview();
  try {
    const begin = performance.now();
    // A slow device skips steps, so that nobody waits for them.
    for (let step = 0; step < steps.length; step = Math.floor((performance.now() - begin) / stepMs)) {
      await Promise.all([fill(steps[step]!), wait(stepMs)]);
    }
  } finally {
    await engine.tools.fill.closePreview();
  }
  await fill(0);
}
