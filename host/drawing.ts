import { HostError, type ChannelEnd } from '../src/core/host/channel.ts';
import type { DeskTool } from '../src/canvas/desk/tool.ts';
import { drawingPage, type DrawingPageMethods } from '../src/core/host/drawingPage.ts';
import type { PlatformViewMethods } from '../src/core/host/platformViews.ts';
import { wait } from '../src/core/wait.ts';
import type { AttachedView, Engine } from './engine/index.ts';
import { loadFilmEncoder } from './timelapse.ts';

// Written out, since importing `core/host/engine/` would make the first scripts larger.
const answeredChannels = ['new_zenva_plugin', 'art.zenva.canvas/pelnix', 'canvas_transform'];
const noticeChannels = ['new_zenva_plugin/events', 'art.zenva.canvas/pelnix', 'canvas_transform'];

/** Lets everything that drawing needs load first. */
const preloadDelayMs = 3000;

export type LoadTools = () => Promise<readonly DeskTool[]>;

let engine: Promise<Engine> | undefined;

/** Loads the host's only engine when it is first needed. */
export function drawingEngine(): Promise<Engine> {
  engine ??= import('./engine/index.ts')
    .then(({ Engine }) => new Engine())
    .catch((error: unknown) => {
      engine = undefined;
      throw error;
    });
  return engine;
}

/** Answers for the drawing engine, its view and the drawing page. */
export function answerDrawing(host: ChannelEnd, loadTools: LoadTools): void {
  let open: Promise<Engine> | undefined;
  const loadPage = () => Promise.all([import('./drawingPage/index.tsx'), drawingEngine(), loadTools()]);
  /** The user will soon draw, perhaps offline. If this fails, opening the page tries again. */
  const preload = async () => {
    await loadPage();
    await wait(preloadDelayMs);
    // Some browsers never retry code that failed to load, so don't even try while offline.
    if (navigator.onLine) await loadFilmEncoder();
  };
  const connect = async () => {
    const opened = await drawingEngine();
    preload().catch(() => undefined);
    for (const name of noticeChannels) {
      const channel = host.channel<Record<string, (argument: unknown) => unknown>>(name);
      opened.listen(name, (method, argument) => {
        // The app may have no listener.
        channel.call(method, argument).catch(() => undefined);
      });
    }
    return opened;
  };
  const connected = () => {
    open ??= connect().catch((error: unknown) => {
      open = undefined;
      throw error;
    });
    return open;
  };
  for (const name of answeredChannels) {
    host.answerAll(name, async (method, argument) => (await connected()).call(name, method, argument));
  }

  let loading: ReturnType<typeof loadPage> | undefined;
  host.channel<object, Omit<DrawingPageMethods, 'brushCatalogInvalidated'>>(drawingPage.name).answer({
    openNativeNewCanvas: async (request) => {
      loading = loadPage();
      const [{ openDrawingPage }, opened, tools] = await loading;
      return openDrawingPage(host, opened, tools, request);
    },
    closeNativeNewCanvas: async () => {
      // A page that is still loading must not open after this.
      const loaded = await loading?.catch(() => undefined);
      await loaded?.[0].closeDrawingPage();
    },
  });

  const views = new Map<number, AttachedView>();
  host.channel<object, PlatformViewMethods>('platform_views').answer({
    create: async ({ type, element, creationParams }) => {
      if (type !== 'CanvasView') throw new HostError('UNKNOWN_VIEW', `There is no view ${String(type)}`);
      const view = (await connected()).attach(element, creationParams);
      views.set(view.id, view);
      return view.id;
    },
    dispose: (viewId) => {
      views.get(viewId)?.detach();
      views.delete(viewId);
    },
  });
}
