/*
 * Sets up the drawing engine on a bare element and offers its operations, timed, as a `bench`
 * object on globalThis. Two shared lists carry the pen measurements: pointer listeners add the
 * time of each event to `points`, the engine's 'presented' events add to `frames`, and takeDelays
 * matches the two and empties them. Methods that work on a layer need openEmpty or openFull first,
 * whereas dropColors creates its own document. `frames()` bypasses the engine and times strokes
 * and composition directly.
 */
import { readStrokeSettings } from '../../host/engine/brush/settings.ts';
import { maskOf } from '../../host/engine/brush/images.ts';
import { Stroke } from '../../host/engine/brush/stroke.ts';
import { Engine } from '../../host/engine/index.ts';
import { Compositor } from '../../src/core/pixels/compositor.ts';
import { plainLook } from '../../src/core/pixels/stack.ts';
import { Surface } from '../../src/core/pixels/surface.ts';
import { paintLayer } from './paintedLayer.ts';

/* The engine with a document of 2048 × 2048: 8 full layers in several blend modes. */

const side = 2048;
/**
 * The length of this list sets the number of layers, both in openFull and in `frames()`.
 */
const blends = [0, 1, 3, 0, 11, 2, 9, 10];

const element = document.body.appendChild(document.createElement('div'));
element.style.cssText = 'position: fixed; inset: 0';
const engine = new Engine();
const { tools } = engine;

/** When each frame was drawn, and the time of the newest pen event in it. */
const frames: { readonly time: number; readonly newestPoint: number }[] = [];
const points: number[] = [];

engine.onEvent(({ type, data }) => {
  if (type !== 'presented') return;
  // drawnAt counts from the epoch; subtracting timeOrigin puts it on the clock of
  // performance.now() and of event timestamps. With an origin of 1,000,000, a frame drawn at
  // 1,000,250 gets the time 250.
  frames.push({ time: data.drawnAt! - performance.timeOrigin, newestPoint: data.newestPoint! });
});
element.addEventListener('pointermove', (event) => {
  // The browser may merge several pen moves into one event. Unpacking them keeps a time for each
  // move.
  for (const point of event.getCoalescedEvents()) points.push(point.timeStamp);
});
element.addEventListener('pointerdown', (event) => points.push(event.timeStamp));

/**
 * Resolves with the time of the next frame after the call. Call it before the action that causes
 * the frame, and don't empty `frames` while it waits: the changed length would end the loop with
 * no frame to return.
 */
async function nextFrame(): Promise<number> {
  const count = frames.length;
  while (frames.length === count) await new Promise((resolve) => setTimeout(resolve, 1));
  return frames.at(-1)!.time;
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
      const id = await tools.layers.createLayerWithImage(new Uint8Array(await paintLayer(side, index + 1)));
      await tools.layers.setLayerBlend(id, blend);
      // No layer is fully opaque, so lower layers still contribute to the picture and have to be
      // composed.
      await tools.layers.setLayerOpacity(id, 0.8);
    }
    await tools.document.start();
  },

  async useBrush(currentSize: number): Promise<void> {
    const properties = { currentSize, step: 0.1, ctrPressSize: 0 };
    await tools.brush.choose({ properties, erases: false, hasNewImages: true });
    await tools.brush.setColor([200, 100, 50]);
  },

  async undo(): Promise<number> {
    const start = performance.now();
    // Started before the undo, since the frame may arrive before the undo is answered.
    const frame = nextFrame();
    await tools.document.undo();
    return (await frame) - start;
  },

  async readLayer(): Promise<number> {
    // Asked for before the clock starts, so that only the encoding of the layer is timed.
    const { activeId } = await tools.document.snapshot();
    const start = performance.now();
    await tools.document.layerImage(activeId);
    return performance.now() - start;
  },

  /** Selects an area that fills most of the document. */
  async selectSimilar(): Promise<number> {
    const { activeId } = await tools.document.snapshot();
    const start = performance.now();
    await tools.selection.selectSimilar(side / 2, side / 2, {
      layerId: activeId,
      tolerance: 255,
      growth: 0,
      combination: 'replace',
    });
    // Taken before the selection is cleared. Clearing gives the next call the same starting state.
    const taken = performance.now() - start;
    await tools.selection.clear();
    return taken;
  },

  /** Rotates and moves a full layer; returns the times between frames. */
  async transform(): Promise<number[]> {
    const { activeId } = await tools.document.snapshot();
    await tools.warp.begin([activeId]);
    // The first frame of the transform includes its preparation. It is awaited and then dropped
    // with the older frames, so that only the steady movement is measured.
    await nextFrame();
    frames.length = 0;
    for (let i = 0; i < 120; i += 1) {
      const [cos, sin] = [Math.cos(i / 100), Math.sin(i / 100)];
      // A 3 × 3 matrix, row by row: a rotation by i / 100 radians, then a shift of 500 to the
      // right and i down. At i = 100 the layer is turned by about 57 degrees.
      engine.tell('warp', 'transform', [cos, -sin, 500, sin, cos, i, 0, 0, 1]);
      await new Promise(requestAnimationFrame);
    }
    const times = frames.map(({ time }) => time);
    await tools.warp.finish(false);
    // Gaps between neighbouring frames: times of 100, 116 and 133 give 16 and 17. With fewer than
    // two frames the list is empty.
    return times.slice(1).map((time, i) => time - times[i]!);
  },

  /** Opens 40 layers with lines, colours and a sketch, and returns how long each dropped colour stops the engine. */
  async dropColors(): Promise<number[]> {
    await tools.document.create(side, side);
    engine.attach(element);
    const canvas = new OffscreenCanvas(side, side);
    const context = canvas.getContext('2d')!;
    context.lineWidth = 8;
    for (let layer = 0; layer < 39; layer += 1) {
      context.clearRect(0, 0, side, side);
      context.strokeStyle = layer === 0 ? 'rgb(40 40 40 / 0.4)' : 'rgb(20 20 40)';
      context.fillStyle = `hsl(${layer * 47} 60% 60%)`;
      for (let i = 0; i < 12; i += 1) {
        // Scatters the ellipses without randomness, so that runs are comparable: layer 2 with i =
        // 3 gives x = 743 and y = 1429. Centres lie between 200 and 1849 and radii reach at most
        // 150, so each ellipse stays inside the document and clear of the point (30, 30), where
        // the colour is dropped.
        const [x, y] = [(layer * 331 + i * 577) % 1650, (layer * 173 + i * 911) % 1650];
        context.beginPath();
        // An end angle of 7 is more than a full turn of about 6.28, so the outline is closed.
        context.ellipse(200 + x, 200 + y, 150, 60 + 7 * i, layer, 0, 7);
        if (layer % 2 === 0) context.stroke();
        else context.fill();
      }
      const image = await (await canvas.convertToBlob()).arrayBuffer();
      await tools.layers.createLayerWithImage(new Uint8Array(image));
    }
    // The 40th layer is empty.
    await tools.layers.createLayer();
    await tools.document.start();
    const times: number[] = [];
    for (let i = 0; i < 7; i += 1) {
      const start = performance.now();
      const drop = tools.fill.drop(30, 30, [200, 100, 50]);
      // Answered as soon as the area is found.
      await tools.document.snapshot();
      times.push(performance.now() - start);
      // The fill has to be finished before it can be undone; the undo then lets the next drop find
      // the same picture.
      await drop;
      await tools.document.undo();
    }
    return times;
  },

  /** Times 8 dabs of 128 pixels on a middle layer, including the composition of all layers. */
  frames(): number[] {
    const layers = blends.map((blend, id) => {
      const surface = new Surface(side, side);
      // Fills runs of 16 pixels with one value and changes it from run to run. The layer number is
      // part of the factor, so layers differ. Math.imul wraps at 32 bits, and the shift makes the
      // result unsigned.
      for (let i = 0; i < surface.words.length; i += 1)
        surface.words[i] = Math.imul(i >> 4, (id + 1) * 2654435761) >>> 0;
      surface.touch(surface.whole);
      return { ...plainLook, id, name: '', opacity: 0.8, blend, surface };
    });
    const stack = { background: { color: [255, 255, 255], isHidden: false }, layers } as const;
    const { surface } = layers[4]!;
    // An untouched copy of the layer, which layOn receives along with the surface that it changes.
    const before = new Surface(side, side);
    before.copy(surface, surface.whole);
    const compositor = new Compositor(side, side);
    // Composes everything once, as when a document opens.
    compositor.compose(stack, 4, surface.whole);
    const images = {
      head: maskOf({ width: 128, height: 128, data: new Uint8ClampedArray(128 * 128 * 4).fill(255) }),
    };
    const brush = readStrokeSettings({ currentSize: 128, step: 0.1, ctrPressSize: 0 });
    const size = { width: side, height: side };
    const stroke = new Stroke({
      ...size,
      brush,
      images,
      color: [200, 100, 50],
      erases: false,
      seed: 1,
      under: surface,
    });
    const pen = { pressure: 1, tilt: 0, azimuth: 0, twist: 0 };
    return Array.from({ length: 60 }, (_, i) => {
      // Along a circle, eight dabs at a time.
      const angle = (i * 8 * 12.8) / 700;
      const [x, y] = [1024 + 700 * Math.cos(angle), 1024 + 700 * Math.sin(angle)];
      const start = performance.now();
      const rect = stroke.add([{ ...pen, x, y, time: i * 16 }]);
      // Without a changed rectangle there is nothing to lay on or compose, and the time covers the
      // stroke alone.
      const parts = rect ? stroke.layOn(before, surface, rect, { keepsAlpha: false }) : [];
      for (const part of parts) compositor.compose(stack, 4, part);
      return performance.now() - start;
    });
  },

  /** The time from each pen event to its frame, since the last call. */
  takeDelays(): number[] {
    // A pen event belongs to the first frame whose newest point is at least as late. With events
    // at 10 and 14, and frames at 20 and 28 whose newest points are 12 and 14, the delays are 10
    // and 14 ms. Events without such a frame are left out.
    const delays = points.flatMap((point) => {
      const frame = frames.find(({ newestPoint }) => newestPoint >= point);
      return frame ? [frame.time - point] : [];
    });
    points.length = 0;
    frames.length = 0;
    return delays;
  },
};

/**
 * Derived from the object, so the calls in the benchmark are checked against the real methods.
 */
export type EngineBench = typeof bench;
Object.assign(globalThis, { bench });
