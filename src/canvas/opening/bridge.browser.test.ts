import { afterEach, beforeEach, expect, test } from 'vitest';
import { createCanvasDocument } from '../documents/canvasLifecycle.ts';
import { clearDevice, colorOf, pictureFile } from '../documents/testCanvas.ts';
import { pageAnswers } from '../../app/pageAnswers.ts';
import { drawingPage } from '../../core/host/drawingPage.ts';
import { app, ChannelEnd } from '../../core/host/channel.ts';
import { PageBridge } from './bridge.ts';

/** The drawing page's end of the channel. */
const host = new ChannelEnd();
host.connect(app);
const page = host.channel<Record<string, (request: object) => Record<string, unknown>>>(drawingPage.name);

const size = { documentWidth: 300, documentHeight: 200 };
let session: { readonly canvasId: string; readonly sessionId: string };
let unbind: () => void;

beforeEach(async () => {
  await clearDevice();
  const canvas = await createCanvasDocument({ name: '画布', source: 'test', width: 300, height: 200 });
  session = { canvasId: canvas.id, sessionId: 'first' };
  unbind = new PageBridge(pageAnswers, 'host').answerHostPage();
});
afterEach(() => unbind());

test('a canvas loads with its brushes, saves, and loads again as it was saved', async () => {
  const opened = await page.call('loadInitialSnapshot', { ...session, ...size, requestId: 'r1' });
  expect(opened).toMatchObject({
    ...session,
    requestId: 'r1',
    protocolVersion: 1,
    expectedDrawableLayerCount: 1,
    initialBrush: { drawMode: 1, color: [18, 18, 18, 255] },
    initialEraserBrush: { drawMode: 2, properties: { isUseColor: false } },
  });
  const [{ stableLayerId }] = (opened.restoreDocument as { layers: [{ stableLayerId: string }] }).layers;
  const saved = await page.call('requestSave', {
    ...session,
    dirtyLayers: [{ layerId: 1, imagePath: await pictureFile('red', 30, 20), offsetX: 5, offsetY: 6 }],
    layerStack: [{ layerId: 1, stableLayerId, name: '草稿', imageWidth: 30, imageHeight: 20 }],
    previewImagePath: await pictureFile('red', 300, 200),
  });
  expect(saved).toMatchObject({ saved: true, previewPath: expect.stringContaining(session.canvasId) });
  expect(await page.call('completeExit', session)).toMatchObject({ ok: true });

  const again = await page.call('loadInitialSnapshot', { ...session, ...size, sessionId: 'second' });
  const { layers } = again.restoreDocument as { layers: readonly { imgPath: string }[] };
  expect(layers).toMatchObject([{ name: '草稿', stableLayerId, offsetX: 5, offsetY: 6 }]);
  expect(await colorOf(layers[0]!.imgPath)).toBe('red');
});

test('only the page that loaded a canvas last gets answers', async () => {
  const stale = { code: 'STALE_SESSION' };
  await expect(page.call('loadRecentBrushColors', session)).rejects.toMatchObject(stale);
  const [first, second] = ['first', 'second'].map((sessionId) =>
    page.call('loadInitialSnapshot', { ...session, ...size, sessionId }),
  );
  await expect(first).rejects.toMatchObject(stale);
  await second;
  await expect(page.call('completeExit', session)).rejects.toMatchObject(stale);
  expect(await page.call('flushForLifecycle', session)).toMatchObject({
    ...session,
    ok: true,
    skipped: true,
  });
  const current = { ...session, sessionId: 'second' };
  expect(await page.call('loadRecentBrushColors', current)).toMatchObject({ ok: true });
  await page.call('completeExit', current);
  await expect(page.call('requestSave', current)).rejects.toMatchObject(stale);
});

test.each([{ canvasId: '../u8_1' }, { canvasId: '' }, { documentWidth: 0 }, { sessionId: '' }])(
  'loading a canvas fails with %o',
  async (wrong) => {
    await expect(page.call('loadInitialSnapshot', { ...session, ...size, ...wrong })).rejects.toMatchObject({
      code: 'INVALID_ARGS',
    });
  },
);

test('refused requests return a reason, and unknown methods an error code', async () => {
  await page.call('loadInitialSnapshot', { ...session, ...size });
  expect(await page.call('prepareInsertImage', session)).toMatchObject({
    ...session,
    ok: false,
    error: expect.any(String),
  });
  await expect(page.call('openTheWindow', session)).rejects.toMatchObject({ code: 'MISSING_HANDLER' });
});
