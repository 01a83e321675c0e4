import { createRoot } from 'react-dom/client';
import { connectBrowserHost } from '../../host/browser.ts';
import { readPng } from '../../src/core/pixels/png.ts';
import { createCanvasDocument } from '../../src/canvas/documents/canvasLifecycle.ts';
import { CanvasStorage } from '../../src/canvas/documents/canvasList.ts';
import { CanvasCompositeService } from '../../src/canvas/documents/picture/composite.ts';
import { CanvasDocumentRestoreService } from '../../src/canvas/documents/restore.ts';
import { openNativeCanvas } from '../../src/canvas/env/nativeLaunch.ts';
import { AppScreen } from '../../src/ui/AppScreen.tsx';
import '../../src/ui/theme.css';

/* The drawing page without the app around it. */

const size = { width: 1024, height: 768 };

export const drawing = {
  async create(): Promise<string> {
    await CanvasStorage.bindAccount(7);
    return (await createCanvasDocument({ name: 'A', source: 'test', ...size })).id;
  },

  async open(canvasId: string): Promise<void> {
    await CanvasStorage.bindAccount(7);
    await openNativeCanvas(canvasId, size);
  },

  /** Where there is paint in the stored canvas: the middles of its spots, and what was wrong with it. */
  async look(canvasId: string) {
    await CanvasStorage.bindAccount(7);
    const { notice, layers } = await CanvasDocumentRestoreService.loadForNativeCanvas(canvasId, size);
    const canvas = (await CanvasStorage.findCanvasById(canvasId))!;
    const { data } = readPng((await CanvasCompositeService.compositeToPngBytes(canvas))!)!;
    return { notice, layers: layers.length, spots: spotsOf(data) };
  },
};

export interface Spot {
  readonly x: number;
  readonly y: number;
}

/** Every spot is far enough from the others not to touch them. */
function spotsOf(data: Uint8ClampedArray): Spot[] {
  const spots: { left: number; right: number; top: number; bottom: number }[] = [];
  for (let i = 0; i < data.length; i += 4) {
    if (data[i]! + data[i + 1]! + data[i + 2]! > 600) continue;
    const x = (i / 4) % size.width;
    const y = Math.floor(i / 4 / size.width);
    const near = 4;
    const spot = spots.find(
      ({ left, right, top, bottom }) =>
        x > left - near && x < right + near && y > top - near && y < bottom + near,
    );
    if (!spot) spots.push({ left: x, right: x, top: y, bottom: y });
    else {
      spot.left = Math.min(spot.left, x);
      spot.right = Math.max(spot.right, x);
      spot.bottom = y;
    }
  }
  return spots.map(({ left, right, top, bottom }) => ({ x: (left + right) / 2, y: (top + bottom) / 2 }));
}

connectBrowserHost();
createRoot(document.querySelector('#root')!).render(<AppScreen />);
Object.assign(globalThis, { drawing });
