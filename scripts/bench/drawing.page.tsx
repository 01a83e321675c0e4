/*
 * Puts a `drawing` object on globalThis through which a benchmark creates canvases, opens them,
 * draws on them and reads the stored result back. An invisible desk tool runs inside the open
 * drawing and copies its viewport and its Drawing into two module variables, which the waiting,
 * brush, undo and coordinate methods read. A canvas therefore has to be created, then opened, and
 * untilOpen has to resolve before chooseSoftBrush or undo is called; toScreen also needs a
 * viewport. The host, the page answers and the tools are connected before the screen is rendered.
 */
import { useEffect } from 'react';
import { createRoot } from 'react-dom/client';
import { connectBrowserHost } from '../../host/browser.ts';
import { deskTools } from '../../src/app/deskTools.ts';
import type { DrawingPageKind } from '../../src/brush/model/memory.ts';
import { connectDeskTools, useDrawing, type DeskTool } from '../../src/canvas/desk/tool.ts';
import type { Viewport } from '../../src/canvas/desk/viewport.ts';
import type { Drawing } from '../../src/canvas/desk/drawing.ts';
import { pages } from '../../src/core/navigation.ts';
import { container } from '../../src/core/state.ts';
import { pageAnswers } from '../../src/app/pageAnswers.ts';
import { connectDrawingPage } from '../../src/core/drawing/pageMessages.ts';
import { writeFile } from '../../src/core/files.ts';
import type { Point } from '../../src/core/pixels/geometry.ts';
import { readPng, writePng } from '../../src/core/pixels/png.ts';
import { runImportRequest } from '../../src/canvas/documents/files/importFile.ts';
import { saveCheckpoint } from '../../src/canvas/documents/save.ts';
import { loadCanvasLayers } from '../../src/canvas/layers/layerStore.ts';
import { createCanvasDocument } from '../../src/canvas/documents/canvasLifecycle.ts';
import { CanvasStorage } from '../../src/canvas/documents/canvasList.ts';
import { CanvasCompositeService } from '../../src/canvas/documents/picture/composite.ts';
import { CanvasDocumentRestoreService } from '../../src/canvas/documents/restore.ts';
import { closeOpenCanvas } from '../../src/canvas/opening/engineLock.ts';
import { CanvasPage } from '../../src/canvas/own/CanvasPage.tsx';
import { openNativeCanvas } from '../../src/canvas/opening/nativeLaunch.ts';
import { paintLayer } from './paintedLayer.ts';
import { AppScreen } from '../../src/ui/AppScreen.tsx';
import { useValue } from '../../src/ui/hooks.ts';
import '../../src/ui/theme.css';

/* The drawing pages without the rest of the app. */

const size = { width: 1024, height: 768 };
const large = { width: 2048, height: 2048 };
const layerIds = [1, 2, 3, 4, 5, 6, 7, 8];

let viewport: Viewport | undefined;
let opened: Drawing | undefined;
const restMs = 500;

/** Gives the benchmarks access to the open drawing and to the document's position on the screen. */
const placeTool: DeskTool = {
  name: 'place',
  // A component rather than a plain function, because the drawing and its viewport can be read
  // only through hooks. It renders nothing.
  Controls() {
    const drawn = useDrawing();
    const shown = useValue(drawn.viewport);
    // Runs again whenever the viewport or the drawing changes. The cleanup clears `opened` and the
    // next run sets it again at once, so untilOpen finds it empty only while no drawing is
    // mounted.
    useEffect(() => {
      viewport = shown;
      opened = drawn;
      return () => {
        opened = undefined;
      };
    }, [shown, drawn]);
    return null;
  },
};
const loadTools = async () => [...deskTools, placeTool];

export const drawing = {
  async create(): Promise<string> {
    // create, createLarge, open and look each bind the same account, so a freshly loaded page can
    // begin with any of the four and still find canvases that another one stored.
    CanvasStorage.bindAccount(7);
    return (await createCanvasDocument({ name: 'A', source: 'test', ...size })).id;
  },

  /** Eight full layers of 2048 × 2048. */
  async createLarge(): Promise<string> {
    CanvasStorage.bindAccount(7);
    const { id: canvasId } = await createCanvasDocument({ name: 'A', source: 'test', ...large });
    const dirtyLayers = layerIds.map((layerId) => ({ layerId, imagePath: `/temporary/layer${layerId}.png` }));
    // One layer at a time, since a decoded layer takes 2048 × 2048 × 4 bytes, about 17 MB. The
    // files have to exist before saveCheckpoint is given their paths.
    for (const { layerId, imagePath } of dirtyLayers) {
      // Written like the engine's own files, which are faster to read than the browser's.
      await writeFile(imagePath, writePng(readPng(await paintLayer(2048, layerId))!));
    }
    await saveCheckpoint({
      canvasId,
      layerStack: layerIds.map((layerId) => ({ layerId, imageWidth: 2048, imageHeight: 2048 })),
      dirtyLayers,
    });
    return canvasId;
  },

  /** Imports a PSD file with eight full layers. */
  async importPsd() {
    const { initializeCanvas, writePsdUint8Array } = await import('ag-psd');
    initializeCanvas(
      (width, height) => Object.assign(document.createElement('canvas'), { width, height }),
      (width, height) => new ImageData(width, height),
    );
    const children = await Promise.all(
      layerIds.map(async (id) => ({ imageData: readPng(await paintLayer(2048, id))!, left: 0, top: 0 })),
    );
    const psd = writePsdUint8Array({ ...large, children }) as Uint8Array<ArrayBuffer>;
    const path = '/temporary/large.psd';
    await writeFile(path, psd);
    // Painting and encoding eight layers leaves work and garbage behind. The pause keeps most of
    // that out of the measurement.
    await new Promise((resolve) => setTimeout(resolve, 2000));
    let [last, longestPause] = [performance.now(), 0];
    // A blocked main thread delays this timer, so the largest gap between two ticks shows the
    // longest pause. Ticks at 100, 104 and 190 ms give 86. The gap includes the timer's own
    // interval, so even an idle page reports a few milliseconds.
    const timer = setInterval(() => {
      const now = performance.now();
      longestPause = Math.max(longestPause, now - last);
      last = now;
    }, 4);
    const start = last;
    await runImportRequest({ path, name: 'large.psd' });
    clearInterval(timer);
    return { megabytes: psd.length / 1e6, time: performance.now() - start, longestPause };
  },

  // For the kind 'host' the canvas opens through openNativeCanvas, with the stored canvas as its
  // size or 1024 × 768 if none is found. For other kinds this waits for the result of the pushed
  // page and then closes the canvas, so a caller who wants to draw meanwhile must not await it
  // first.
  async open(canvasId: string, pageKind: DrawingPageKind = 'host'): Promise<void> {
    CanvasStorage.bindAccount(7);
    if (pageKind === 'host') {
      await openNativeCanvas(canvasId, (await CanvasStorage.findCanvasById(canvasId)) ?? size);
      return;
    }
    await pages.push({ content: <CanvasPage canvasId={canvasId} />, isStill: true }).result;
    await closeOpenCanvas();
  },

  /** Resolves when the tools are there. */
  async untilOpen(): Promise<void> {
    // The timeout hands control back to the browser between checks; without it React could not
    // mount the tool and the loop would not end.
    while (!opened) await new Promise((resolve) => setTimeout(resolve));
  },

  /** Resolves when the document has come to rest: panels that open move it. */
  async untilStill(): Promise<void> {
    // Ends when two looks, 500 ms apart, find the same Viewport object. The first look compares
    // with undefined, so this takes at least one pause, and it goes on while there is no viewport
    // yet. It counts on a move producing a new object, as the comparison is by identity.
    for (let last: Viewport | undefined; !viewport || viewport !== last;) {
      last = viewport;
      await new Promise((resolve) => setTimeout(resolve, restMs));
    }
  },

  /** In document pixels. */
  async chooseSoftBrush(size: number): Promise<void> {
    const brushes = container.controller(opened!.brushes);
    const group = brushes.state.brush.catalog!.groups.find(({ title }) => title === '软笔')!;
    brushes.chooseBrush(group.brushes[0]!.brushId);
    // Gives work started by the choice of a brush time to settle before the size is changed.
    await new Promise((resolve) => setTimeout(resolve, restMs));
    brushes.setValue({ currentSize: size });
    brushes.endValue();
  },

  undo: () => opened!.engine.tools.document.undo(),

  toScreen: (point: Point): Point => viewport!.toScreen(point),

  /** Milliseconds until new pixels of this canvas are stored. */
  async untilSaved(canvasId: string): Promise<number> {
    const start = performance.now();
    // The joined image paths serve as a fingerprint of the stored layers: a save is noticed when a
    // path changes. Call this before the save can finish, because a save that is done before the
    // first reading is already part of `before` and the loop would wait for another one.
    const paths = async () =>
      (await loadCanvasLayers(canvasId))!.layers.map(({ imagePath }) => imagePath).join();
    const before = await paths();
    while ((await paths()) === before) await new Promise((resolve) => setTimeout(resolve, 5));
    return performance.now() - start;
  },

  /** The centres of all dots on the stored canvas, and any notice about damage. */
  async look(canvasId: string) {
    CanvasStorage.bindAccount(7);
    const { notice, layers } = await CanvasDocumentRestoreService.loadForNativeCanvas(canvasId, size);
    const canvas = (await CanvasStorage.findCanvasById(canvasId))!;
    const { data } = readPng((await CanvasCompositeService.compositeToPngBytes(canvas))!)!;
    return { notice, layers: layers.length, spots: spotsOf(data) };
  },
};

/** Finds the dots, which never touch each other. */
function spotsOf(data: Uint8ClampedArray): Point[] {
  // One bounding box for each dot, in the order in which the scan meets them.
  const spots: { left: number; right: number; top: number; bottom: number }[] = [];
  for (let i = 0; i < data.length; i += 4) {
    // Skips light pixels: white adds up to 765, while a middle grey of 128 adds up to 384 and
    // counts as part of a dot. Alpha is ignored.
    if (data[i]! + data[i + 1]! + data[i + 2]! > 600) continue;
    // Four bytes make a pixel, so i = 4100 is pixel 1025, at x = 1 and y = 1. This holds for
    // pictures 1024 pixels wide, as `create` makes them.
    const x = (i / 4) % size.width;
    const y = Math.floor(i / 4 / size.width);
    const near = 4;
    // A pixel joins a box that it overlaps or misses by up to 3 pixels, since a round dot is wider
    // in its middle rows than in its first. Dots closer than that would merge into one.
    const spot = spots.find(
      ({ left, right, top, bottom }) =>
        x > left - near && x < right + near && y > top - near && y < bottom + near,
    );
    if (!spot) spots.push({ left: x, right: x, top: y, bottom: y });
    else {
      // `top` needs no update: the scan goes down row by row, so the first pixel found is in the
      // top row and the current row is the lowest so far.
      spot.left = Math.min(spot.left, x);
      spot.right = Math.max(spot.right, x);
      spot.bottom = y;
    }
  }
  return spots.map(({ left, right, top, bottom }) => ({ x: (left + right) / 2, y: (top + bottom) / 2 }));
}

connectBrowserHost(loadTools);
connectDrawingPage(async () => pageAnswers);
connectDeskTools(loadTools);
createRoot(document.querySelector('#root')!).render(<AppScreen />);
// Comes last, so a script that waits for this global finds everything connected.
Object.assign(globalThis, { drawing });
