import { formatCssColor, rgbFromColor, type Argb } from '../../../core/color.ts';
import { AppLogger } from '../../../core/log.ts';
import type { Point } from '../../../core/pixels/geometry.ts';
import { container, Controller } from '../../../core/state.ts';
import { useValue } from '../../../ui/hooks.ts';
import { showOverlayToast } from '../../../ui/notices.tsx';
import { ColorPanel } from '../../controls/ColorPanel.tsx';
import { ColorButton } from '../../controls/ToolCapsule.tsx';
import type { Drawing } from '../drawing.ts';
import { perDrawing, useDrawing, type DeskTool, type PanelFrame } from '../tool.ts';
import styles from './ColorTool.module.css';
import { endTransform } from './transform.ts';

/** The current colour. Dragged onto the canvas, it fills an area. */
export const colorTool: DeskTool = { name: 'color', Button, Panel, Overlay };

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
      onDrop={(x, y) => container.controller(dropsOf(drawing)).drop(x, y)}
    />
  );
}

function Panel(frame: PanelFrame) {
  const { brushes, toolbox } = useDrawing();
  const { color, recentColors } = useValue(brushes);
  const box = container.controller(brushes);
  const change = (next: Argb) => {
    // The next touch must not pick another one from the canvas.
    container.controller(toolbox).setTemporaryTool(undefined);
    box.setColor(next);
  };
  return (
    <ColorPanel
      {...frame}
      color={color}
      recentColors={recentColors}
      onChange={change}
      onPick={(next) => {
        change(next);
        box.rememberColor();
        frame.onClose();
      }}
    />
  );
}

interface Drop {
  readonly id: number;
  /** In document pixels. */
  readonly at: Point;
  readonly color: Argb;
}

/** The dropped colours that are still spreading or waiting for the engine. */
class DropController extends Controller<readonly Drop[]> {
  readonly #drawing: Drawing;
  #lastId = 0;

  constructor(drawing: Drawing) {
    super();
    this.#drawing = drawing;
  }

  override build(): readonly Drop[] {
    return [];
  }

  /** Uses the current place, colour and layer, even if the engine is busy and fills the area later. */
  drop(clientX: number, clientY: number): void {
    const { engine, brushes, toolbox, viewport } = this.#drawing;
    const { left, top } = engine.view!.origin;
    const at = container.read(viewport)!.toDocument({ x: clientX - left, y: clientY - top });
    const { color } = container.read(brushes);
    this.#lastId += 1;
    const drop = { id: this.#lastId, at, color };
    this.state = [...this.state, drop];
    const filling = this.#fill(drop);
    container.controller(toolbox).enqueue(() => filling);
  }

  async #fill(drop: Drop): Promise<void> {
    const { ref } = this;
    const { at, color } = drop;
    try {
      await this.#drawing.engine.tools.fill.drop(at.x, at.y, rgbFromColor(color));
    } catch (error) {
      AppLogger.error('[画布][DropController] 填色失败', error);
      showOverlayToast('填色未完成，请重试');
    }
    if (ref.isCurrent) this.state = this.state.filter((other) => other !== drop);
  }
}

const dropsOf = perDrawing('drawingDrops', (drawing) => new DropController(drawing));

/** Shows drops that take longer than usual. */
function Overlay() {
  const drawing = useDrawing();
  const viewport = useValue(drawing.viewport);
  const drops = useValue(dropsOf(drawing));
  return drops.map(({ id, at, color }) => {
    const place = viewport?.toScreen(at);
    const style = { left: place?.x, top: place?.y, background: formatCssColor(color) };
    return <i key={id} className={styles.waiting} style={style} role="status" aria-label="正在填色" />;
  });
}
