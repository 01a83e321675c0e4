import { openEngine } from '../../host/engine/index.ts';

/* A document of 2048 × 2048 with 8 full layers and several blend modes, and what the bench does with it. */

const side = 2048;
const blends = [0, 1, 3, 0, 11, 2, 9, 10];

const element = document.body.appendChild(document.createElement('div'));
element.style.cssText = 'position: fixed; inset: 0';
const engine = openEngine();
const { tools } = engine;

/** What each frame showed: when it was drawn, by the page's clock, and the newest point of the pen in it. */
const frames: { readonly time: number; readonly newestPoint: number }[] = [];
const points: number[] = [];

engine.onEvent(({ type, data }) => {
  if (type !== 'presented') return;
  frames.push({ time: data.drawnAt - performance.timeOrigin, newestPoint: data.newestPoint });
});
element.addEventListener('pointermove', (event) => {
  for (const point of event.getCoalescedEvents()) points.push(point.timeStamp);
});
element.addEventListener('pointerdown', (event) => points.push(event.timeStamp));

async function nextFrame(): Promise<number> {
  const count = frames.length;
  while (frames.length === count) await new Promise((resolve) => setTimeout(resolve, 1));
  return frames.at(-1)!.time;
}

/** Painted all over: soft spots of many colours, with the fine noise that brushes leave. */
async function paintLayer(seed: number): Promise<Uint8Array> {
  const canvas = new OffscreenCanvas(side, side);
  const context = canvas.getContext('2d')!;
  for (let i = 0; i < 700; i += 1) {
    const [x, y, radius] = [(i * 7919 * seed) % side, (i * 104729) % side, 40 + ((i * 31) % 110)];
    const fill = context.createRadialGradient(x, y, 0, x, y, radius);
    fill.addColorStop(0, `hsl(${(i * 47 * seed) % 360} 60% 55% / 0.9)`);
    fill.addColorStop(1, `hsl(${(i * 47 * seed) % 360} 60% 55% / 0)`);
    context.fillStyle = fill;
    context.fillRect(x - radius, y - radius, 2 * radius, 2 * radius);
  }
  return new Uint8Array(await (await canvas.convertToBlob()).arrayBuffer());
}

const bench = {
  async openEmpty(): Promise<void> {
    await tools.document.create(side, side);
    engine.attach(element);
    await tools.layers.createLayer();
    await tools.document.start();
  },

  async openFull(): Promise<void> {
    await tools.document.create(side, side);
    engine.attach(element);
    for (const [index, blend] of blends.entries()) {
      const id = await tools.layers.createLayerWithImage(new Uint8Array(await paintLayer(index + 1)));
      await tools.layers.setLayerBlend(id, blend);
      await tools.layers.setLayerOpacity(id, 0.8);
    }
    await tools.document.start();
  },

  async useBrush(currentSize: number): Promise<void> {
    const properties = { currentSize, step: 0.1, ctrPressSize: 0 };
    await tools.brush.choose({ properties, erases: false, hasNewImages: true });
    await tools.brush.setColor([200, 100, 50]);
  },

  /** From asking for it to the frame that shows it. */
  async undo(): Promise<number> {
    const start = performance.now();
    const frame = nextFrame();
    await tools.document.undo();
    return (await frame) - start;
  },

  async readLayer(): Promise<number> {
    const { activeId } = await tools.document.snapshot();
    const start = performance.now();
    await tools.document.layerImage(activeId);
    return performance.now() - start;
  },

  /** How long each point of the pen took to the frame that shows it, since the last call. */
  takeDelays(): number[] {
    const delays = points.flatMap((point) => {
      const frame = frames.find(({ newestPoint }) => newestPoint >= point);
      return frame ? [frame.time - point] : [];
    });
    points.length = 0;
    frames.length = 0;
    return delays;
  },
};

export type EngineBench = typeof bench;
Object.assign(globalThis, { bench });
