import { cdp, page } from 'vitest/browser';
import { expect } from 'vitest';
import { render } from 'vitest-browser-react';
import { deskTools } from '../../src/app/deskTools.ts';
import { pageAnswers } from '../../src/app/pageAnswers.ts';
import { createCanvasDocument } from '../../src/canvas/documents/canvasLifecycle.ts';
import { CanvasStorage } from '../../src/canvas/documents/canvasList.ts';
import { openNativeCanvas } from '../../src/canvas/env/nativeLaunch.ts';
import { connectDrawingPage } from '../../src/core/drawingPage.ts';
import { pages } from '../../src/core/navigation.ts';
import { AppScreen } from '../../src/ui/AppScreen.tsx';
import '../../src/ui/theme.css';
import { connectBrowserHost } from '../browser.ts';
import { drawingEngine } from '../drawing.ts';

/* The drawing page as the app opens it, with a new canvas of 300 × 400, for tests. */

connectBrowserHost(async () => deskTools);
connectDrawingPage(async () => pageAnswers);

export const button = (name: string) => page.getByRole('button', { name, exact: true });

export async function openTestCanvas() {
  await CanvasStorage.bindAccount(7);
  const size = { width: 300, height: 400 };
  const canvasId = (await createCanvasDocument({ name: '画布', source: 'test', ...size })).id;
  pages.replaceAll({ content: null }, '/');
  await render(<AppScreen />);
  const leaving = openNativeCanvas(canvasId, size);
  await expect.element(button('图层'), { timeout: 30_000 }).toBeVisible();
  // The engine has its view a moment after the buttons are there.
  await expect.poll(() => document.querySelector('canvas')).not.toBeNull();
  return { canvasId, leaving, engine: await drawingEngine() };
}

type Place = readonly [x: number, y: number];

/** Fingers, as the browser itself hears them. */
export function touch(type: 'touchStart' | 'touchMove' | 'touchEnd', places: readonly Place[] = []) {
  const frame = frameElement!.getBoundingClientRect();
  const scale = frame.width / innerWidth;
  const touchPoints = places.map(([x, y], id) => ({
    id,
    x: frame.left + x * scale,
    y: frame.top + y * scale,
  }));
  return cdp().send('Input.dispatchTouchEvent', { type, touchPoints });
}

/** One finger from place to place. */
export async function swipe(...places: readonly Place[]): Promise<void> {
  await touch('touchStart', [places[0]!]);
  for (const [i, [x, y]] of places.entries()) {
    if (i === 0) continue;
    const [fromX, fromY] = places[i - 1]!;
    for (let part = 0.25; part <= 1; part += 0.25) {
      await touch('touchMove', [[fromX + (x - fromX) * part, fromY + (y - fromY) * part]]);
    }
  }
  await touch('touchEnd');
}
