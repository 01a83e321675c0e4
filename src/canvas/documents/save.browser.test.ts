/*
 * Plays through the life of a stored canvas in a real browser: open, paint, save, back up, repair
 * and run out of space. `Page` holds what the drawing page would know and turns it into save
 * requests, and `shown` reads back what was stored, so tests compare colors and widths. The tests
 * share `canvasId`, which is set anew for each of them on a cleared device. Tests that alter a
 * request or fill the device call `saveCheckpoint` directly, which leaves `dirty` as it was for
 * the next save. The last test stops saves in a second tab, one write later each time.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest';
import {
  fileExists,
  fileName,
  folders,
  joinPath,
  listFolder,
  readFile,
  resolveStoredPath,
  writeFile,
} from '../../core/files.ts';
import { loadCanvasLayers } from '../layers/layerStore.ts';
import { createCanvasDocument, finishInterruptedWork, lockCanvas } from './canvasLifecycle.ts';
import { previewPathOf, thumbnailPathOf } from './picture/preview.ts';
import { archiveRootOf } from './playback/archive.ts';
import { CanvasDocumentRestoreService } from './restore.ts';
import { saveCheckpoint } from './save.ts';
import { unfinishedWork } from './unfinished.ts';
import type { SaveRequest } from './saveRequest.ts';
import { backupFolderOf, CanvasBackupService } from './snapshots.ts';
import { withRoom } from './room.ts';
import { clearDevice, colorOf, onFullDevice, pictureFile, spoilFile } from './testCanvas.ts';

const size = { width: 64, height: 48 };
let canvasId: string;

beforeEach(async () => {
  await clearDevice();
  canvasId = (await createCanvasDocument({ name: '画布 1', source: 'test', ...size })).id;
});

/** What a save sees of the drawing page: layers with engine ids, bottom first. */
class Page {
  /**
   * A layer painted or inserted since the canvas was opened has no `stableLayerId`. An empty color
   * with width 0 stands for a layer without pixels.
   */
  layers: { layerId: number; stableLayerId?: string; color: string; width: number }[] = [];
  readonly dirty = new Set<number>();

  /** Opens the canvas like the page does, with new engine ids. */
  static async open(firstId = 1): Promise<Page> {
    const page = new Page();
    // Loading also forgets the canvas's save session, so what links the new engine ids to stored
    // layers is the `stableLayerId` that comes back here.
    const { layers } = await CanvasDocumentRestoreService.loadForNativeCanvas(canvasId, size);
    page.layers = await Promise.all(
      layers.map(async ({ stableLayerId, imgPath, imageWidth }, i) => ({
        layerId: firstId + i,
        stableLayerId,
        color: imgPath ? await colorOf(imgPath) : '',
        width: imageWidth,
      })),
    );
    return page;
  }

  /** The width also determines the position, so it identifies the picture. */
  paint(layerId: number, color: string, width: number): void {
    const known = this.layers.find((layer) => layer.layerId === layerId);
    // Changes the entry in place, so a repainted layer keeps its `stableLayerId`. An unknown id
    // becomes a new layer on top.
    if (known) Object.assign(known, { color, width });
    else this.layers.push({ layerId, color, width });
    this.dirty.add(layerId);
  }

  /**
   * The stack goes out top first, the reverse of `layers`. Dirty layers are picked from the layers
   * that still exist, so one that was painted and then deleted is left out. A width of 0 also
   * makes the height 0, and any other width gives 10.
   */
  async request(): Promise<SaveRequest> {
    const dirty = this.layers.filter(({ layerId }) => this.dirty.has(layerId));
    return {
      canvasId,
      layerStack: this.layers.toReversed().map(({ layerId, stableLayerId, width }) => ({
        layerId,
        stableLayerId,
        name: `${layerId}`,
        imageWidth: width,
        imageHeight: width && 10,
      })),
      dirtyLayers: await Promise.all(
        dirty.map(async ({ layerId, color, width }) => ({
          layerId,
          imagePath: await pictureFile(color, width, 10),
          offsetX: width,
          offsetY: 2 * width,
        })),
      ),
    };
  }

  async save() {
    const reply = await saveCheckpoint(await this.request());
    // After a failed save the layers stay dirty, so the next request carries their pixels again.
    if (reply.saved) this.dirty.clear();
    return reply;
  }
}

/** The stored pictures, bottom first. */
async function shown(): Promise<string[]> {
  const { layers } = (await loadCanvasLayers(canvasId))!;
  return Promise.all(
    layers.map(async ({ imagePath, imageWidth, offsetX, offsetY }) => {
      if (!imagePath) return 'empty';
      // `request` places a picture at its width and twice its width: one 5 wide belongs at [5,
      // 10]. If a save gave a layer the picture of one and the position of another, this would
      // fail.
      expect([offsetX, offsetY]).toEqual([imageWidth, 2 * imageWidth!]);
      return `${await colorOf(resolveStoredPath(imagePath))} ${imageWidth}`;
    }),
  );
}

// In each row, the change is made to a reopened canvas with red, blue and green from bottom to
// top. Apart from the copied layer, no row sends pixels, so the pictures have to be found among
// the stored ones.
describe('pixels stay with their layer', () => {
  test.each<[string, (page: Page) => void, string[]]>([
    ['unchanged', () => undefined, ['red 5', 'blue 6', 'green 7']],
    ['reordered', ({ layers }) => layers.reverse(), ['green 7', 'blue 6', 'red 5']],
    ['one deleted', ({ layers }) => layers.splice(0, 1), ['blue 6', 'green 7']],
    [
      'one deleted, and an empty one in its place with an engine id of the last session',
      ({ layers }) => layers.splice(0, 1, { layerId: 1, color: '', width: 0 }),
      ['empty', 'blue 6', 'green 7'],
    ],
    [
      'all deleted, and a new empty one',
      ({ layers }) => layers.splice(0, 3, { layerId: 2, color: '', width: 0 }),
      ['empty'],
    ],
    ['one copied', (page) => page.paint(20, 'red', 5), ['red 5', 'blue 6', 'green 7', 'red 5']],
  ])('%s', async (_, change, expected) => {
    const first = await Page.open();
    first.paint(1, 'red', 5);
    first.paint(2, 'blue', 6);
    first.paint(3, 'green', 7);
    expect(await first.save()).toMatchObject({ saved: true });

    // The engine ids are now 11 to 13. The rows that insert an empty layer with id 1 or 2 thus
    // reuse a number from the first session, and must get "empty" instead of the red or blue
    // picture that belonged to it then.
    const page = await Page.open(11);
    change(page);
    expect(await page.save()).toMatchObject({ saved: true });
    expect(await shown()).toEqual(expected);
    // The page never learns the stored ids of new layers, but can go on saving.
    page.paint(page.layers.at(-1)!.layerId, 'black', 9);
    expect(await page.save()).toMatchObject({ saved: true });
    // Only the top layer was repainted. After "reordered", for example, that is the red one, which
    // leaves green 7, blue 6 and black 9.
    expect(await shown()).toEqual([...expected.slice(0, -1), 'black 9']);
  });
});

// The position is taken out of the dirty layer and put into the stack entry as 5 and 10, just what
// `shown` expects of a picture 5 wide.
test('a layer without a position takes the one of the layer stack', async () => {
  const page = await Page.open();
  page.paint(1, 'red', 5);
  const { dirtyLayers, layerStack, ...request } = await page.request();
  const reply = await saveCheckpoint({
    ...request,
    dirtyLayers: dirtyLayers!.map(({ layerId, imagePath }) => ({ layerId, imagePath })),
    layerStack: layerStack!.map((entry) => ({ ...entry, imageOffsetX: 5, imageOffsetY: 10 })),
  });
  expect(reply).toMatchObject({ saved: true });
  expect(await shown()).toEqual(['red 5']);
});

test('when an undo brings back a layer, its pixels are requested, and nothing is saved without them', async () => {
  const page = await Page.open();
  page.paint(1, 'red', 5);
  page.paint(2, 'blue', 6);
  await page.save();
  // Takes out blue, the upper layer, and keeps its entry, so that it can return later with the
  // same engine id 2.
  const [deleted] = page.layers.splice(1, 1);
  await page.save();
  page.layers.push(deleted!);
  page.paint(1, 'green', 7);
  // Layer 1 has valid new pixels, but they aren't stored either: green next to a missing blue
  // would be a drawing that never existed.
  expect(await page.save()).toMatchObject({ saved: false, missingLayers: [2] });
  expect(await shown()).toEqual(['red 5']);
  // Does what the page does when asked for missing pixels: it sends the layer as if it were
  // painted. Layer 1 is still dirty from the failed save, so both arrive together.
  page.dirty.add(2);
  expect(await page.save()).toMatchObject({ saved: true });
  expect(await shown()).toEqual(['green 7', 'blue 6']);
});

// Each row names the expected error code and the fields that replace those of a valid request.
// Most bad entries are added after the good green one, so a save that stored layers as it went
// would be caught. Layer 2 is in the stack, so its rows fail because of the file, whereas layer 9
// is in no stack.
describe('a save that fails leaves the last one as it was', () => {
  test.each<[string, (request: SaveRequest) => Partial<SaveRequest> | Promise<Partial<SaveRequest>>]>([
    [
      'DIRTY_TEMP_MISSING',
      ({ dirtyLayers }) => ({
        dirtyLayers: [...dirtyLayers!, { layerId: 2, imagePath: '/temporary/none.png' }],
      }),
    ],
    [
      'DIRTY_PNG_EMPTY',
      async ({ dirtyLayers }) => ({
        dirtyLayers: [...dirtyLayers!, { layerId: 2, imagePath: await pictureFile('red', 0, 0) }],
      }),
    ],
    [
      'LAYER_WRITE_FAILED',
      async ({ dirtyLayers }) => ({
        dirtyLayers: [...dirtyLayers!, { layerId: 2, imagePath: await pictureFile('cut', 60, 40) }],
      }),
    ],
    [
      'LAYER_MAPPING_MISSING',
      ({ dirtyLayers }) => ({
        dirtyLayers: [...dirtyLayers!, { layerId: 9, imagePath: '/temporary/none.png' }],
      }),
    ],
    [
      'DIRTY_LAYER_INVALID',
      ({ dirtyLayers }) => ({ dirtyLayers: dirtyLayers!.map(({ layerId }) => ({ layerId, imagePath: '' })) }),
    ],
    ['LAYER_STACK_NOT_READY', () => ({ layerStack: [] })],
    [
      'METADATA_PERSIST_FAILED',
      ({ layerStack }) => ({
        layerStack: [...layerStack!, ...layerStack!].map((entry) => ({ ...entry, stableLayerId: 'a' })),
      }),
    ],
    ['SAVE_EXCEPTION', () => ({ canvasId: '../canvas' })],
  ])('%s', async (errorCode, spoil) => {
    const page = await Page.open();
    page.paint(1, 'red', 5);
    page.paint(2, 'blue', 6);
    await page.save();
    page.paint(1, 'green', 7);
    const request = await page.request();
    expect(await saveCheckpoint({ ...request, ...(await spoil(request)) })).toMatchObject({
      saved: false,
      errorCode,
    });
    expect(await shown()).toEqual(['red 5', 'blue 6']);
    // The spoiled request left `dirty` alone, so a new, valid request still contains green. This
    // shows that a failure doesn't block later saves.
    expect(await page.save()).toMatchObject({ saved: true });
    expect(await shown()).toEqual(['green 7', 'blue 6']);
  });
});

// Painting the same red again makes the layer dirty and saves it, yet no backup is added: what
// counts is whether the picture differs, not whether a save took place.
test('an unchanged canvas gets no new backup, and on a full device a new one replaces the others', async () => {
  const page = await Page.open();
  const backUp = async (color: string) => {
    page.paint(1, color, 5);
    await page.save();
    await CanvasBackupService.backUp(canvasId);
    return (await listFolder(backupFolderOf(canvasId))).map(({ path }) => fileName(path));
  };
  const [first] = await backUp('red');
  expect(await backUp('red')).toEqual([first]);
  expect(await backUp('blue')).toHaveLength(2);
  // Makes the oldest backup big enough that deleting it frees a useful amount of space.
  await writeFile(joinPath(backupFolderOf(canvasId), first!, 'large.png'), new Uint8Array(100_000));
  page.paint(1, 'green', 5);
  // Saved while there is still space, so that on the full device only the backup has to find room.
  await page.save();
  await onFullDevice(() => CanvasBackupService.backUp(canvasId));
  // With red, blue and green there would be three. Two, with green as the newest, mean that an old
  // one made way.
  expect(await listFolder(backupFolderOf(canvasId))).toHaveLength(2);
  const { value: newest } = await CanvasBackupService.read(canvasId).next();
  expect(await colorOf(newest!.layers[0]!.png!.path)).toBe('green');
});

// The order is red, backup, blue, red, backup. Blue was saved after the first backup, and the
// second one finds the same picture as the first, so the repair must not take blue for the latest
// state.
test('a repair never brings back what was undone before the last backup', async () => {
  const page = await Page.open();
  const save = async (color: string) => {
    page.paint(1, color, 5);
    await page.save();
  };
  await save('red');
  await CanvasBackupService.backUp(canvasId);
  await save('blue');
  await save('red');
  await CanvasBackupService.backUp(canvasId);
  await spoilFile(resolveStoredPath((await loadCanvasLayers(canvasId))!.layers[0]!.imagePath!));
  // `true` makes the load check every byte. Without it only the ends of the pictures are checked,
  // and damage in between could go unnoticed.
  await CanvasDocumentRestoreService.loadForNativeCanvas(canvasId, size, true);
  expect(await shown()).toEqual(['red 5']);
});

test('a backup made while the clock was ahead doesn’t replace later ones', async () => {
  const page = await Page.open();
  const clocks = [vi.spyOn(Date, 'now'), vi.spyOn(performance, 'now')];
  const backUp = async (width: number, hours: number) => {
    page.paint(1, 'red', width);
    await page.save();
    // Set after the save and reset before the next one, so only the backup sees the false time.
    // Both clocks get the same value, so they agree.
    for (const clock of clocks) clock.mockReturnValue(hours * 3_600_000);
    await CanvasBackupService.requestBackupSnapshot(canvasId);
    for (const clock of clocks) clock.mockReset();
  };
  // The widths are 3, 4, 5 and 6 at hours 9, 8, 7 and 1. The backup made last has the earliest
  // time, and still has to come first when backups are read: width 6.
  for (const [width, hours] of [9, 8, 7, 1].entries()) await backUp(width + 3, hours);
  for (const clock of clocks) clock.mockRestore();
  const { value: newest } = await CanvasBackupService.read(canvasId).next();
  expect(newest).toMatchObject({ layers: [{ layer: { imageWidth: 6 } }] });
});

// The preview sent is fully transparent. White in both the preview and the thumbnail shows that it
// was filled, although the background is hidden.
test('a drawing with a hidden background has a white preview', async () => {
  const previewImagePath = await pictureFile('transparent', 8, 6);
  const request = await (await Page.open()).request();
  await saveCheckpoint({ ...request, background: { isHidden: true }, previewImagePath });
  const paths = [previewPathOf(canvasId), thumbnailPathOf(canvasId)];
  expect(await Promise.all(paths.map(colorOf))).toEqual(['white', 'white']);
});

test('a missing preview is made later if the tab closed before the next save', async () => {
  const page = await Page.open();
  page.paint(1, 'red', 5);
  // An interim save without a preview picture stores the layers and leaves the preview to be made
  // later.
  await saveCheckpoint({ ...(await page.request()), isInterim: true });
  expect(await shown()).toEqual(['red 5']);
  expect(await fileExists(previewPathOf(canvasId))).toBe(false);
  const finishing = finishInterruptedWork();
  await unfinishedWork();
  // Somebody may open the canvas at once, draw more, and leave before the next preview.
  const release = await lockCanvas(canvasId, 5000);
  await finishing;
  expect(await fileExists(previewPathOf(canvasId))).toBe(true);
  // The preview exists now, but the canvas was locked meanwhile and may have been changed, so the
  // entry has to stay. Once the lock is released, another run clears it.
  expect(await unfinishedWork()).toEqual([[canvasId, 'preview']]);
  await release!();
  await finishInterruptedWork();
  expect(await unfinishedWork()).toEqual([]);
});

test('on a full device, a save takes the space of film frames before that of old backups', async () => {
  const page = await Page.open();
  for (const color of ['red', 'blue']) {
    page.paint(1, color, 5);
    await page.save();
    await CanvasBackupService.backUp(canvasId);
  }
  const film = joinPath(archiveRootOf('u7_1'), 'frames');
  for (let i = 0; i < 5; i += 1) await writeFile(joinPath(film, `${i}.jpg`), new Uint8Array(100_000));
  page.paint(1, 'green', 7);
  // Built before the device is full, so that the pictures of the request needn't fit there, too.
  const request = await page.request();
  expect(await onFullDevice(() => saveCheckpoint(request))).toMatchObject({ saved: true });
  const frames = (await listFolder(film)).map(({ path }) => fileName(path));
  // Frames 1 and 3 are gone, so the film gets thinner but keeps its beginning and end. The names
  // are sorted because the order of the listing doesn't matter here.
  expect(frames.toSorted()).toEqual(['0.jpg', '2.jpg', '4.jpg']);
  // Old backups are looked up only if the frames don't free enough, so both are still there.
  expect(await listFolder(backupFolderOf(canvasId))).toHaveLength(2);
});

test('on a full device, the preview gets its space, too, so that nobody sees or publishes an old one', async () => {
  const page = await Page.open();
  // Makes 160 frames of 4,000 bytes, half of them in each film: 640,000 bytes that could be given
  // up.
  for (let i = 100; i < 260; i += 1) {
    const film = archiveRootOf(i % 2 ? 'u7_1' : 'u7_2');
    await writeFile(joinPath(film, 'frames', `${i}.jpg`), new Uint8Array(4000));
  }
  page.paint(1, 'red', 5);
  const previewImagePath = joinPath(folders.temporary, 'preview.png');
  const picture = await readFile(await pictureFile('red', 8, 6));
  // The zeros after the end of the PNG don't change the picture, but make the file far larger than
  // the 100,000 spare bytes in `withRoom`. The space for it has to be counted separately.
  await writeFile(previewImagePath, new Blob([picture!, new Uint8Array(250_000)]));
  const request = { ...(await page.request()), previewImagePath };
  expect(await onFullDevice(() => saveCheckpoint(request))).toMatchObject({ saved: true });
  expect(await colorOf(previewPathOf(canvasId))).toBe('red');
});

// The write needs 80,000 bytes and `withRoom` adds 100,000, which makes 180,000. Three frames give
// 135,000, so 45,000 must already be free: 60,000 is enough, 30,000 is not. In both rows the first
// attempt fails, since 80,000 bytes don't fit.
test.each([
  ['makes room if only a part of the space is missing', 60_000, true],
  ['deletes nothing if what is free and what could go are too little', 30_000, false],
])('a nearly full device %s', async (_, freeBytes, fits) => {
  const frames = joinPath(archiveRootOf('u7_1'), 'frames');
  for (let i = 0; i < 3; i += 1) await writeFile(joinPath(frames, `${i}.jpg`), new Uint8Array(45_000));
  const path = joinPath(folders.documents, 'new.png');
  const write = () => writeFile(path, new Uint8Array(80_000));
  const writing = onFullDevice(() => withRoom(write, async () => 80_000), freeBytes);
  await (fits ? writing : expect(writing).rejects.toThrow());
  expect(await fileExists(path)).toBe(fits);
  expect((await listFolder(frames)).length).toBe(fits ? 0 : 3);
});

test('a save that can’t fit on a full device fails and says why, and deletes nothing', async () => {
  const page = await Page.open();
  page.paint(1, 'red', 5);
  await page.save();
  const frame = joinPath(archiveRootOf('u7_1'), 'frames', '1.jpg');
  // One frame of 1,000 bytes can't make up for what is missing, so deleting it would lose a part
  // of the film for nothing.
  await writeFile(frame, new Uint8Array(1000));
  page.paint(1, 'green', 7);
  const request = await page.request();
  expect(await onFullDevice(() => saveCheckpoint(request))).toMatchObject({
    saved: false,
    error: expect.stringContaining('存储空间不足'),
  });
  expect(await shown()).toEqual(['red 5']);
  expect(await fileExists(frame)).toBe(true);
  expect(await page.save()).toMatchObject({ saved: true });
  expect(await shown()).toEqual(['green 7']);
});

test('a tab that closes at any step of a save leaves the old drawing or the new one, never a mixture', async () => {
  const first = await Page.open();
  for (const [layerId, color] of [
    [1, 'red'],
    [2, 'blue'],
    [3, 'green'],
  ] as const)
    first.paint(layerId, color, layerId);
  await first.save();
  const seen = new Set<boolean>();
  for (let step = 1, isFinished = false; !isFinished; step += 1) {
    // Each round starts from what the last one left, which may be the old drawing or the new one.
    const old = await shown();
    const page = await Page.open();
    page.layers.reverse();
    // After the reversal, the bottom layer only moves, while the two above get new pictures. Their
    // widths depend on the step, for example 13 and 12 in step 1, so pictures of different rounds
    // can't be confused.
    for (const { layerId } of page.layers.slice(1)) page.paint(layerId, 'black', 10 + step + layerId);
    isFinished = await saveUntil(step, await page.request());
    const now = await shown();
    const wanted = page.layers.map(({ color, width }) => `${color} ${width}`);
    expect([old, wanted]).toContainEqual(now);
    // The middle layer is repainted in every round, so its picture tells whether the new drawing
    // was stored.
    seen.add(now[1] === wanted[1]);
    expect((await Page.open()).layers).toHaveLength(3);
  }
  // Both outcomes must occur, or the steps wouldn't have covered the moment at which the new
  // drawing replaces the old one.
  expect(seen).toEqual(new Set([true, false]));
});

/** Saves in another tab, which closes before its nth write. Resolves to whether the save finished first. */
async function saveUntil(step: number, request: SaveRequest): Promise<boolean> {
  const frame = document.createElement('iframe');
  frame.src = URL.createObjectURL(new Blob([], { type: 'text/html' }));
  const isLoaded = new Promise((resolve) => frame.addEventListener('load', resolve));
  document.body.append(frame);
  // The window's globals are taken only after loading, because navigating away from the initial
  // blank page can replace them.
  await isLoaded;
  const tab = frame.contentWindow as unknown as typeof globalThis;
  // A function made by the frame's own `Function` imports modules into the frame. They get their
  // own state and use the frame's globals, so the changes below don't affect the test's storage
  // calls. The URLs must be absolute, since a blob address can't serve as a base for relative
  // ones.
  const load = tab.Function('url', 'return import(url)') as (url: string) => Promise<unknown>;
  const [list, save] = (await Promise.all(
    ['./canvasList.ts', './save.ts'].map((file) => load(new URL(file, import.meta.url).href)),
  )) as [typeof import('./canvasList.ts'), typeof import('./save.ts')];
  list.CanvasStorage.bindAccount(7);
  // Shared by all four methods below. With step 3, two changes go through and the third never
  // happens. From then on every call of these methods hangs, as in a tab that is gone.
  let changes = 0;
  const end = new Promise<boolean>((resolve) => {
    const stopAt = (owner: object, method: string, isChange: (args: unknown[]) => boolean = () => true) => {
      const target = owner as Record<string, (...args: unknown[]) => unknown>;
      const original = target[method]!;
      // An ordinary function rather than an arrow, because the browser's methods need the handle,
      // stream or database they were called on as `this`.
      target[method] = function (this: unknown, ...args) {
        if (isChange(args)) changes += 1;
        if (changes < step) return original.apply(this, args);
        resolve(false);
        return new Promise(() => undefined);
      };
    };
    stopAt(tab.FileSystemFileHandle.prototype, 'createWritable');
    // Written data replaces the file's content only on `close`, so stopping before it differs from
    // stopping before `createWritable`.
    stopAt(tab.FileSystemWritableFileStream.prototype, 'close');
    stopAt(tab.FileSystemDirectoryHandle.prototype, 'removeEntry');
    // Read-only transactions change nothing, so they aren't counted as steps.
    stopAt(tab.IDBDatabase.prototype, 'transaction', ([, mode]) => mode === 'readwrite');
  });
  // A stopped save never settles, so `end` decides the race with false. If the save needs fewer
  // changes than `step`, `end` stays pending and the reply decides.
  const isFinished = await Promise.race([end, save.saveCheckpoint(request).then(({ saved }) => saved)]);
  frame.remove();
  return isFinished;
}
