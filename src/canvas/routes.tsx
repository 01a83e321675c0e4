import { onDemand } from '../ui/onDemand.tsx';
import { route } from '../ui/route.tsx';
import { customCanvasPage } from './newCanvas/pageLinks.ts';

const NativeCanvasHostPage = onDemand(
  async () => (await import('./opening/NativeCanvasHostPage.tsx')).NativeCanvasHostPage,
);
const CustomCanvasPage = onDemand(
  async () => (await import('./newCanvas/CustomCanvasPage.tsx')).CustomCanvasPage,
);
const CanvasPage = onDemand(async () => (await import('./own/CanvasPage.tsx')).CanvasPage);

export const canvasRoutes = [
  route('/canvas/:canvasId', CanvasPage, {
    read: (params) => ({ canvasId: params.text('canvasId') }),
    motion: { kind: 'canvas', in: 450, out: 350 },
    isStill: true,
  }),
  route(customCanvasPage, CustomCanvasPage, { read: (_, purpose) => ({ purpose }) }),
  route('/new-canvas', NativeCanvasHostPage, {
    read: (params) => ({
      canvasId: params.optionalText('canvas-id') ?? 'new_canvas_preview',
      documentWidth: params.integer('document-width', 1024),
      documentHeight: params.integer('document-height', 1024),
    }),
    motion: { kind: 'canvas', in: 0, out: 250 },
  }),
];
