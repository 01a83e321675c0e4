import { beforeEach, describe, expect, test } from 'vitest';
import { cdp, page, userEvent } from 'vitest/browser';
import { archiveRootOf } from '../../src/canvas/documents/playback/archive.ts';
import { onFullDevice } from '../../src/canvas/documents/testCanvas.ts';
import { joinPath, listFolder, writeFile } from '../../src/core/files.ts';
import { loadCanvasLayers } from '../../src/canvas/layers/layerStore.ts';
import { keyOf, layerBox } from '../../src/core/canvasRecords.ts';
import { placeDocument } from '../../src/canvas/desk/placeDocument.ts';
import { currentLayout } from '../../src/ui/theme.ts';
import type { Engine } from '../engine/index.ts';
import { at, button, openTestCanvas, pageIsGone, phone, places, reopen, swipe } from './testPage.tsx';
import { touch } from '../../src/ui/testTouch.ts';

const workers = new Map<string, Worker>();
globalThis.Worker = class extends Worker {
  constructor(url: string | URL, options?: WorkerOptions) {
    super(url, options);
    workers.set(options?.name ?? '', this);
  }
};

describe.each(places)('on the page of %s,', (place) => {
  let canvasId: string;
  let engine: Engine;
  let leaving: Promise<void>;

  beforeEach(async () => {
    ({ canvasId, leaving, engine } = await openTestCanvas(place));
  });

  /** Never simulates a pen: after that, the engine would treat all fingers as palms. */
  function point(
    phase: 'down' | 'move' | 'up' | 'cancel',
    x: number,
    y: number,
    kind: 'mouse' | 'touch' = 'mouse',
  ): void {
    const sample = { x, y, pressure: 1, tilt: 0, azimuth: 0, twist: 0, time: performance.now() };
    engine.tell('view', 'point', { id: 1, kind, phase, samples: [sample] });
  }

  function draw(): void {
    point('down', 150, 300);
    point('move', 250, 340);
    point('up', 250, 340);
  }

  test('changes to layers are stored', async () => {
    draw();
    await button('图层').click();
    await button('新建图层').click();
    await button('图层 2').click();
    // The engine's channels don't support these.
    const looks = ['剪贴蒙版', '锁定透明', '正片叠底'].map(button);
    for (const look of looks) {
      if (place === 'host') await look.click();
      else await expect.element(look).not.toBeInTheDocument();
    }
    const opacity = page.getByLabelText('图层透明度');
    opacity.element().focus();
    await userEvent.keyboard('{ArrowLeft}{ArrowLeft}');
    await button('锁定图层 1').click();
    await button('隐藏图层 1').click();
    await button('隐藏背景颜色').click();
    await button('返回').click();
    await leaving;
    expect(await loadCanvasLayers(canvasId)).toMatchObject({
      background: { isHidden: true },
      layers: [
        { name: '图层 1', isLocked: true, isHidden: true, imagePath: expect.any(String) },
        place === 'host'
          ? { name: '图层 2', clipMask: true, isAlphaLocked: true, blendType: 1, opacity: 0.98 }
          : { name: '图层 2', opacity: 0.98 },
      ],
    });
  });

  test('the menu of a layer can copy, merge and delete it', async () => {
    const layerCount = async () => (await engine.tools.document.snapshot()).layers.length;
    draw();
    await button('图层').click();
    for (const [action, count] of [
      ['复制', 2],
      ['向下合并', 1],
      ['复制', 2],
      ['删除', 1],
    ] as const) {
      const selected = page.getByRole('button', { name: /^图层 1/, pressed: true });
      await selected.click();
      // The row behind the menu has buttons with the same names.
      const menu = page.elementLocator(button('重命名').element().parentElement!);
      await menu.getByRole('button', { name: action }).click();
      await expect.poll(layerCount).toBe(count);
      // The panel updates with a delay. Until then, its menu belongs to another layer.
      await expect.poll(() => page.getByRole('button', { name: /^图层 1/ }).elements().length).toBe(count);
    }
    await button('返回').click();
    await leaving;
  });

  test('keyboard undo reverts a background colour while its slider has the focus', async () => {
    const colorNow = async () => (await engine.tools.document.snapshot()).background.color;
    await button('图层').click();
    await button('背景颜色').click();
    const slider = page.getByLabelText('饱和度');
    slider.element().focus();
    await userEvent.keyboard('{ArrowRight}');
    await expect.poll(colorNow).not.toEqual([255, 255, 255]);
    await userEvent.keyboard('{Control>}z{/Control}');
    await expect.poll(colorNow).toEqual([255, 255, 255]);
    await expect.element(slider).toHaveValue('0');
    await button('返回').first().click();
    await leaving;
  });

  test('a drawing stays open until it can be saved', async () => {
    const key = keyOf(canvasId, 'layers');
    const stored = await layerBox.get(key);
    await layerBox.put(key, 'damaged');
    draw();
    await button('返回').click();
    const dialog = page.getByRole('dialog', { name: '作品还没有保存' });
    await expect.element(dialog).toBeVisible();
    await layerBox.put(key, stored);
    // At first, the dialog ignores taps, which may have been meant for the page below.
    const retry = dialog.getByRole('button', { name: '重试' });
    await expect
      .poll(() => {
        (retry.query() as HTMLElement | null)?.click();
        return dialog.query();
      })
      .toBeNull();
    await leaving;
    expect((await loadCanvasLayers(canvasId))!.layers[0]!.imagePath).toBeDefined();
  });

  test('on a full device, nothing is deleted for a drawing that can’t fit, and only as much as needed for others', async () => {
    const film = joinPath(archiveRootOf('u7_1'), 'frames');
    const frames = async () => (await listFolder(film)).length;
    const addFrames = (bytes: number) =>
      Promise.all(
        Array.from({ length: 8 }, (_, i) => writeFile(joinPath(film, `${i}.jpg`), new Uint8Array(bytes))),
      );
    await addFrames(1000);
    await onFullDevice(async () => {
      draw();
      await expect.element(page.getByRole('alert')).toHaveTextContent('存储空间不足，作品未能保存');
    });
    expect(await frames()).toBe(8);
    await addFrames(100_000);
    await onFullDevice(async () => {
      await button('返回').click();
      await leaving;
    });
    expect(await frames()).toBeGreaterThan(3);
    expect((await loadCanvasLayers(canvasId))!.layers[0]!.imagePath).toBeDefined();
  });

  test('a long press picks the colour below it', async () => {
    await engine.tools.layers.setBackground({ color: [250, 120, 30] });
    const colorNow = () => getComputedStyle(button('颜色').element().querySelector('i')!).backgroundColor;
    const before = colorNow();
    const hold = async () => {
      const held = new Promise<void>((resolve) => {
        const stop = engine.onEvent(({ type, data }) => {
          if (type !== 'eyedropperGestureChanged' || data.phase !== 'start') return;
          stop();
          resolve();
        });
      });
      point('down', 200, 320, 'touch');
      await held;
    };
    await hold();
    // The system has recognised a palm.
    point('cancel', 200, 320, 'touch');
    await hold();
    expect(colorNow()).toBe(before);
    point('up', 200, 320, 'touch');
    await expect.poll(colorNow).toBe('rgb(250, 120, 30)');
    await button('颜色').click();
    await expect.element(button('最近颜色 #fa781e')).toBeVisible();
    await button('返回').click();
    await leaving;
  });

  test('取色 picks the colour of the next touch', async () => {
    await engine.tools.layers.setBackground({ color: [30, 120, 250] });
    const colorNow = () => getComputedStyle(button('颜色').element().querySelector('i')!).backgroundColor;
    await button('取色').click();
    await swipe([150, 300], [200, 320]);
    await expect.poll(colorNow).toBe('rgb(30, 120, 250)');
    await expect.element(button('取色')).toHaveAttribute('aria-pressed', 'false');
    await button('返回').click();
    await leaving;
  });

  test('a button accepts a tap right after a quick stroke, and the next stroke closes the panel', async () => {
    await swipe([120, 200], [300, 200]);
    const { x, y } = button('图层').element().getBoundingClientRect();
    await touch('touchStart', [[x + 20, y + 20]]);
    await touch('touchEnd');
    await expect.element(button('新建图层')).toBeVisible();
    await swipe([120, 200], [300, 200]);
    await expect.element(button('新建图层')).not.toBeInTheDocument();
    await button('返回').click();
    await leaving;
  });

  test('drawing still works after Ctrl+A', async () => {
    // There is other selectable text before and after the drawing.
    const texts = ['前', '后'].map((text) => new Text(text));
    document.body.prepend(texts[0]!);
    document.body.append(texts[1]!);
    await userEvent.keyboard('{Control>}a{/Control}');
    const frame = frameElement!.getBoundingClientRect();
    const scale = frame.width / innerWidth;
    for (const [type, x] of [
      ['mousePressed', 150],
      ['mouseMoved', 200],
      ['mouseMoved', 250],
      ['mouseMoved', 300],
      ['mouseReleased', 300],
    ] as const) {
      const place = { x: frame.left + x * scale, y: frame.top + 300 * scale };
      const buttons = type === 'mouseReleased' ? 0 : 1;
      await cdp().send('Input.dispatchMouseEvent', {
        type,
        ...place,
        button: 'left',
        buttons,
        clickCount: 1,
      });
    }
    await expect.element(button('撤销')).toBeEnabled();
    const { layers } = await engine.tools.document.snapshot();
    expect(layers[0]!.bounds!.width).toBeGreaterThan(100);
    for (const text of texts) text.remove();
    await button('返回').click();
    await leaving;
  });

  test('on a tablet, a finger can begin at the corner of the document beside the tools', async () => {
    await page.viewport(1180, 820);
    // The app's own page opens with this panel, which moves the document aside.
    if (place === 'own') await button('收起 AI 面板').click();
    const corner = at(299, 1);
    await expect
      .poll(async () => (await engine.tools.view.toDocument(...corner)).map(Math.round))
      .toEqual([299, 1]);
    await swipe(corner, at(200, 100));
    await expect
      .poll(async () => (await engine.tools.document.snapshot()).layers[0]!.bounds)
      .toMatchObject({ top: 0 });
    await button('返回').click();
    await leaving;
  });

  test('after a rotation of the device, the whole document is visible again', async () => {
    const middle = async () => {
      const { x, y } = placeDocument(currentLayout(), { width: 300, height: 400 });
      return (await engine.tools.view.toDocument(x, y)).map(Math.round);
    };
    await page.viewport(844, 390);
    await expect.poll(middle).toEqual([150, 200]);
    await page.viewport(...phone);
    await expect.poll(middle).toEqual([150, 200]);
    await button('返回').click();
    await leaving;
  });

  test('after a rotation of the device, people who have zoomed still see the same detail', async () => {
    const detail = async () => {
      const [x, y] = [innerWidth / 2, innerHeight / 2];
      const places = await Promise.all([0, 100].map((right) => engine.tools.view.toDocument(x + right, y)));
      return places.flat().map(Math.round);
    };
    await expect
      .poll(async () => (await engine.tools.view.toDocument(...at(150, 200))).map(Math.round))
      .toEqual([150, 200]);
    engine.tell('view', 'move', { x: 150, y: 300 }, { x: 200, y: 400 }, 3, 0.3);
    const before = await detail();
    for (const size of [[844, 390], phone] as const) {
      await page.viewport(size[0], size[1]);
      await expect.poll(() => innerWidth).toBe(size[0]);
      // Until the document has come to rest.
      await new Promise((next) => setTimeout(next, 500));
      expect(await detail()).toEqual(before);
    }
    await button('返回').click();
    await leaving;
  });

  test('a rotation of the device ends a stroke', async () => {
    point('down', 150, 300);
    point('move', 250, 340);
    await page.viewport(844, 390);
    await expect.element(button('撤销')).toBeEnabled();
    await page.viewport(...phone);
    await button('返回').click();
    await leaving;
  });

  test('on all phones, the tools are wide enough for a finger', async () => {
    const tools = page.getByRole('toolbar', { name: '工具' }).getByRole('button');
    for (const width of [390, 360, 320]) {
      await page.viewport(width, 800);
      const widths = tools.elements().map((tool) => tool.getBoundingClientRect().width);
      expect(Math.min(...widths), `On a screen of ${width} px`).toBeGreaterThanOrEqual(36);
    }
    await button('返回').click();
    await leaving;
  });

  test('the document makes room for a pinned panel', async () => {
    await page.viewport(1180, 820);
    await button('图层').click();
    // The panel's edge relative to the centre of the document. The panel's width can change with the screen.
    const edge = async () => {
      const panel = page.getByRole('region', { name: '图层' }).element();
      return (await engine.tools.view.toDocument(panel.getBoundingClientRect().left, 400))[0];
    };
    await button('固定面板').click();
    await expect.poll(edge).toBeGreaterThan(300);
    await button('返回').click();
    await leaving;
  });

  test('after a crash of the engine, drawing continues and everything is saved', async () => {
    const undo = button('撤销');
    draw();
    await expect.element(undo).toBeEnabled();
    workers.get('engine')!.terminate();
    // The new worker has the drawing, but not the undo history.
    await expect.element(undo).toBeDisabled();
    const drawAgain = async () => {
      await swipe([120, 200], [300, 200]);
      return undo.element();
    };
    // There is no canvas for a moment.
    await expect.poll(drawAgain).toHaveProperty('disabled', false);
    const bounds = async () => (await engine.tools.document.snapshot()).layers[0]!.bounds!;
    const { width, height } = await bounds();
    await button('返回').click();
    await leaving;
    const { layers } = (await loadCanvasLayers(canvasId))!;
    expect(layers).toMatchObject([{ imageWidth: width, imageHeight: height }]);
  });

  test('a drawing that the engine has lost closes, and can be reopened', async () => {
    for (const name of ['engine', 'pictures']) workers.get(name)!.terminate();
    await expect.element(page.getByText('画布意外中断，最近保存的内容仍在设备上')).toBeVisible();
    await leaving;
    await pageIsGone();
    leaving = reopen(place, canvasId);
    await expect.poll(async () => (await engine.tools.document.snapshot()).layers.length).toBe(1);
    await button('返回').click();
    await leaving;
  });
});
