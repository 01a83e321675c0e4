import type { OpenCanvasRequest } from '../../src/core/drawingPage.ts';
import { controllerProvider } from '../../src/core/state.ts';
import type { Engine } from '../engine/index.ts';
import type { App } from './app.ts';
import { BrushController } from './brushes.ts';
import { LayerController } from './layers.ts';
import { openDocument } from './openDocument.ts';
import { SaveController } from './saving.ts';

export type Drawing = Awaited<ReturnType<typeof openDrawing>>;

/** All that belongs to one canvas while it is open. */
export async function openDrawing(engine: Engine, app: App, request: OpenCanvasRequest) {
  const document = await openDocument(engine, app, request);
  const options = { lifetime: 'watched' } as const;
  return {
    engine,
    app,
    document,
    layers: controllerProvider(
      'drawingLayers',
      () => new LayerController(engine, document.aiLayers),
      options,
    ),
    brushes: controllerProvider(
      'drawingBrushes',
      () => new BrushController(engine, app, document.snapshot),
      options,
    ),
    saving: controllerProvider('drawingSaving', () => new SaveController(engine, app, document), options),
  };
}
