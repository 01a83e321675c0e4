import { Engine } from './index.ts';

/** An engine with a view, for tests. */
interface TestEngine {
  readonly engine: Engine;
  readonly events: { readonly type: string; readonly data: Readonly<Record<string, unknown>> }[];
  readonly notices: unknown[];
  /** Over `art.zenva.canvas/pelnix`. */
  readonly call: (method: string, argument?: unknown) => Promise<unknown>;
  /** Over `new_zenva_plugin`. */
  readonly ask: (method: string, argument?: unknown) => Promise<unknown>;
  /** Draws a stroke through places of the document. If `lifts` is false, the pen stays down. */
  readonly draw: (places: readonly (readonly [x: number, y: number])[], lifts?: boolean) => void;
  readonly lift: () => void;
  /** A finger at half the document's height. */
  readonly touch: (id: number, phase: 'down' | 'move' | 'up', x: number, time: number) => void;
  /** The document's pixels on the screen. */
  readonly look: () => Uint8ClampedArray;
}

export const documentSize = { width: 200, height: 100 };
/** The document is in the middle of the view, at a scale of 1. */
const margin = 50;

export function openTestEngine(): TestEngine {
  const engine = new Engine();
  const element = document.createElement('div');
  element.style.cssText = `width: ${documentSize.width + 2 * margin}px; height: ${documentSize.height + 2 * margin}px`;
  document.body.append(element);
  const events: TestEngine['events'] = [];
  const notices: unknown[] = [];
  engine.listen('new_zenva_plugin/events', (_, event) => events.push(event as TestEngine['events'][number]));
  engine.listen('art.zenva.canvas/pelnix', (_, notice) => notices.push(notice));
  engine.attach(element);

  const point = (phase: 'down' | 'move' | 'up', places: readonly (readonly [x: number, y: number])[]) => {
    const samples = places.map(([x, y], i) => {
      return { x: x + margin, y: y + margin, pressure: 1, tilt: 0, azimuth: 0, twist: 0, time: i * 8 };
    });
    engine.tell('view', 'point', { id: 1, kind: 'mouse', phase, samples });
  };
  return {
    engine,
    events,
    notices,
    call: (method, argument) => engine.call('art.zenva.canvas/pelnix', method, argument),
    ask: (method, argument) => engine.call('new_zenva_plugin', method, argument),
    draw(places, lifts = true) {
      point('down', places.slice(0, 1));
      point('move', places);
      if (lifts) point('up', places.slice(-1));
    },
    lift: () => point('up', [[0, 0]]),
    touch(id, phase, x, time) {
      const y = documentSize.height / 2 + margin;
      const sample = { x: x + margin, y, pressure: 1, tilt: 0, azimuth: 0, twist: 0, time };
      engine.tell('view', 'point', { id, kind: 'touch', phase, samples: [sample] });
    },
    look() {
      const { width, height } = documentSize;
      const context = new OffscreenCanvas(width, height).getContext('2d')!;
      context.drawImage(element.querySelector('canvas')!, -margin, -margin);
      return context.getImageData(0, 0, width, height).data;
    },
  };
}

/** Opens a document with one layer and sets a brush. Returns the layer's id. */
export async function openTestDocument({ call }: TestEngine): Promise<number> {
  await call('bootstrapAndroidCanvasEnvironment', { ...documentSize, callbackMethod: 'onZenvaEvent' });
  const [id] = (await call('createCachedLayers', [{ type: 0, name: '图层 1' }])) as [number];
  await call('notifyPrepareDone', { restartSurface: false });
  await call('syncBrushProperties', { properties: { currentSize: 10 }, drawMode: 1, isEnded: true });
  await call('setBrushDrawColor', [200, 100, 50]);
  return id;
}
