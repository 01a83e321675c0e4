import type { OpenCanvasRequest } from '../../core/host/drawingPage.ts';
import { controllerProvider } from '../../core/state.ts';
import type { DeskApp } from './app.ts';
import { BrushController } from './brushes.ts';
import type { DrawingEngine } from '../../core/drawing/engine.ts';
import { ToolboxController } from './toolbox.ts';
import { LayerController } from './layers.ts';
import { openDocument } from './openDocument.ts';
import { SaveController } from './saving.ts';
import { ViewportController } from './viewport.ts';

export type Drawing = Awaited<ReturnType<typeof openDrawing>>;

/** Opens a canvas. The result has everything that belongs to it while it is open. */
export async function openDrawing(engine: DrawingEngine, app: DeskApp, request: OpenCanvasRequest) {
  const document = await openDocument(engine, app, request);
  const options = { lifetime: 'watched' } as const;
  return {
    engine,
    app,
    document,
    toolbox: controllerProvider('drawingToolbox', () => new ToolboxController(), options),
    viewport: controllerProvider('drawingViewport', () => new ViewportController(engine), options),
    layers: controllerProvider('drawingLayers', () => new LayerController(engine), options),
    brushes: controllerProvider(
      'drawingBrushes',
      () => new BrushController(engine, app, document.snapshot),
      options,
    ),
    saving: controllerProvider('drawingSaving', () => new SaveController(engine, app, document), options),
  };
}
