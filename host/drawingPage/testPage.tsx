import { page } from 'vitest/browser';
import { expect } from 'vitest';
import { render } from 'vitest-browser-react';
import { deskTools } from '../../src/app/deskTools.ts';
import { pageAnswers } from '../../src/app/pageAnswers.ts';
import { createCanvasDocument } from '../../src/canvas/documents/canvasLifecycle.ts';
import { CanvasStorage } from '../../src/canvas/documents/canvasList.ts';
import { openNativeCanvas } from '../../src/canvas/opening/nativeLaunch.ts';
import { placeDocument } from '../../src/canvas/desk/placeDocument.ts';
import { currentLayout } from '../../src/ui/theme.ts';
import { connectDeskTools } from '../../src/canvas/desk/tool.ts';
import { closeOpenCanvas } from '../../src/canvas/opening/engineLock.ts';
import { CanvasPage } from '../../src/canvas/own/CanvasPage.tsx';
import { connectDrawingPage } from '../../src/core/drawing/pageMessages.ts';
import { pages } from '../../src/core/navigation.ts';
import { AppScreen } from '../../src/ui/AppScreen.tsx';
import { touch, type Spot } from '../../src/ui/testTouch.ts';
import '../../src/ui/theme.css';
import { connectBrowserHost } from '../browser.ts';
import { drawingEngine } from '../drawing.ts';

/* Opens a drawing page with a new canvas of 300 × 400 for tests: the host's page, or the app's own. */

connectBrowserHost(async () => deskTools);
connectDrawingPage(async () => pageAnswers);
connectDeskTools(async () => deskTools);

export type Place = 'host' | 'own';
export const places: readonly Place[] = ['host', 'own'];

export const button = (name: string) => page.getByRole('button', { name, exact: true });

/** Once a canvas is closed, its page may still be sliding out. */
export const pageIsGone = () => expect.element(button('图层')).not.toBeInTheDocument();

/** Resolves when the canvas has been closed and everything is saved. */
export async function reopen(place: Place, canvasId: string): Promise<void> {
  if (place === 'host') {
    expect(await openNativeCanvas(canvasId, { width: 300, height: 400 })).not.toHaveProperty('problem');
    return;
  }
  // Otherwise, the page might still be sliding in when the first stroke begins.
  const motion = { kind: 'none', in: 0, out: 0 } as const;
  await pages.push({ content: <CanvasPage canvasId={canvasId} />, motion, isStill: true }).result;
  await closeOpenCanvas();
}

/** Each test starts with this screen size. */
export const phone = [414, 896] as const;

export async function openTestCanvas(place: Place = 'host') {
  await page.viewport(...phone);
  CanvasStorage.bindAccount(7);
  const size = { width: 300, height: 400 };
  const canvasId = (await createCanvasDocument({ name: '画布', source: 'test', ...size })).id;
  pages.replaceAll({ content: null }, '/');
  await render(<AppScreen />);
  await pageIsGone();
  const leaving = reopen(place, canvasId);
  await canDraw();
  return { canvasId, leaving, engine: await drawingEngine() };
}

export async function canDraw(): Promise<void> {
  await expect.element(button('图层'), { timeout: 30_000 }).toBeVisible();
  // The engine gets its view a moment after the buttons appear.
  await expect.poll(() => document.querySelector('[data-shown] canvas')).not.toBeNull();
}

/** The position on the screen of a place in the document. */
export function at(x: number, y: number): Spot {
  const place = placeDocument(currentLayout(), { width: 300, height: 400 });
  const scale = place.width / 300;
  return [place.x + (x - 150) * scale, place.y + (y - 200) * scale];
}

/** Moves one finger from place to place, and lifts it. */
export async function swipe(...spots: readonly Spot[]): Promise<void> {
  await pull(...spots);
  await touch('touchEnd');
}

/** Like `swipe`, but the finger stays down. */
export async function pull(...spots: readonly Spot[]): Promise<void> {
  // On a busy machine, the finger would seem to rest, which picks a colour.
  let time = Date.now();
  await touch('touchStart', [spots[0]!], time);
  for (const [i, [x, y]] of spots.entries()) {
    if (i === 0) continue;
    const [fromX, fromY] = spots[i - 1]!;
    for (let part = 0.25; part <= 1; part += 0.25) {
      time += 16;
      await touch('touchMove', [[fromX + (x - fromX) * part, fromY + (y - fromY) * part]], time);
    }
  }
}
