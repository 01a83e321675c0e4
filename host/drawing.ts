import { HostError, type ChannelEnd } from '../src/core/host/channel.ts';
import type { DeskTool } from '../src/canvas/desk/tool.ts';
import { drawingPage, type DrawingPageMethods } from '../src/core/host/drawingPage.ts';
import { legacyEngine } from '../src/core/host/engine/legacy.ts';
import { engineNotices } from '../src/core/host/engine/notices.ts';
import { enginePlugin } from '../src/core/host/engine/plugin.ts';
import { engineViewport } from '../src/core/host/engine/viewport.ts';
import { platformViews, type PlatformViewMethods } from '../src/core/host/platformViews.ts';
import { wait } from '../src/core/wait.ts';
import type { AttachedView, Engine } from './engine/index.ts';
import { loadFilmEncoder } from './timelapse.ts';

const answered = [enginePlugin, legacyEngine, engineViewport];
/** Where the engine speaks first. */
const told = [engineNotices, legacyEngine, engineViewport];

/** Until what people draw with is there, in milliseconds. */
const calm = 3000;

export type LoadTools = () => Promise<readonly DeskTool[]>;

let engine: Promise<Engine> | undefined;

/** The one engine of the host; its code is loaded when a canvas is opened. */
export function drawingEngine(): Promise<Engine> {
  engine ??= import('./engine/index.ts')
    .then(({ openEngine }) => openEngine())
    .catch((error: unknown) => {
      engine = undefined;
      throw error;
    });
  return engine;
}

/** The drawing engine's channels, and the view that the app shows it in. */
export function answerDrawing(host: ChannelEnd, loadTools: LoadTools): void {
  let open: Promise<Engine> | undefined;
  const loadPage = () => Promise.all([import('./drawingPage/index.tsx'), drawingEngine(), loadTools()]);
  /** Who needs the engine will soon draw, and the line may be gone by then. Opening the page tries again. */
  const loadAhead = async () => {
    await loadPage();
    await wait(calm);
    // Some browsers ask only once for code that didn't come: that shouldn't be now.
    if (navigator.onLine) await loadFilmEncoder();
  };
  const connect = async () => {
    const opened = await drawingEngine();
    loadAhead().catch(() => undefined);
    for (const { name } of told) {
      const channel = host.channel<Record<string, (argument: unknown) => unknown>>(name);
      opened.listen(name, (method, argument) => {
        // Nobody need listen.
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
  for (const { name } of answered) {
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
      // A page that is still on its way must not open after the session has ended.
      const loaded = await loading?.catch(() => undefined);
      await loaded?.[0].closeDrawingPage();
    },
  });

  const views = new Map<number, AttachedView>();
  host.channel<object, PlatformViewMethods>(platformViews.name).answer({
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
