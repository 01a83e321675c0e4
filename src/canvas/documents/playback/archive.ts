/*
 * Reads and extends the archive that each canvas has in its own folder. The drawing page's
 * requests ask for the frame count or record an AI event, whose picture is stored as a numbered
 * file beside a JSON timeline. Reading the timeline checks each event again, since its file may be
 * damaged or its picture gone. The request handlers turn errors into answers with `ok: false`, so
 * the page doesn't get a rejection.
 */
import * as v from 'valibot';
import type { PlaybackRequests } from '../../../core/host/drawingPage/pictures.ts';
import {
  fileExists,
  fileName,
  folders,
  joinPath,
  listFolder,
  readFile,
  readText,
  writeFile,
} from '../../../core/files.ts';
import { asJsonMap } from '../../../core/json.ts';
import { logTaggedError, logTaggedWarning } from '../../../core/log.ts';
import { frameName, frameNumber } from '../../../core/pixels/filmFrame.ts';
import { clamp } from '../../../core/pixels/geometry.ts';
import { fetchPicture } from '../../../media/pictureBytes.ts';
import { safeSegment } from '../../layers/layerImages.ts';

/*
 * The material for a film of the drawing: frames, which the engine writes after each change, and AI events. Each event
 * has an anchor, the number of frames at that time.
 */

export const archiveRootOf = (canvasId: string) =>
  joinPath(folders.documents, 'playback', safeSegment(canvasId));

export const framePathOf = (root: string, frame: number) => joinPath(root, 'frames', frameName(frame));

/**
 * Limits both frame counts and the anchors being recorded, so that a damaged number can't grow
 * without bound.
 */
const mostFrames = 2 ** 30;

interface PlaybackAiEvent {
  readonly type: 'loading' | 'result';
  readonly anchor: number;
  /** Absolute path. Every `result` has one. */
  readonly picture: string | undefined;
}

/**
 * Skips names without a frame number. Undefined means that there are none, which differs from a
 * highest number of 0.
 */
async function highestNumber(folder: string): Promise<number | undefined> {
  const numbers = (await listFolder(folder))
    .map(({ path }) => frameNumber(fileName(path)))
    .filter((number) => number !== undefined);
  // Compared in pairs, since a long drawing may have more frames than one call of `Math.max`
  // accepts as arguments.
  return numbers.length > 0 ? numbers.reduce((a, b) => Math.max(a, b)) : undefined;
}

export async function readFrameCount(root: string): Promise<number> {
  try {
    // A missing manifest is read as `null`, so it leads to the folder below without an error in
    // the log.
    const count = asJsonMap(JSON.parse((await readText(joinPath(root, 'manifest.json'))) ?? 'null'))?.count;
    // 12.7 becomes 12, and -3 becomes 0.
    if (typeof count === 'number') return clamp(Math.trunc(count), 0, mostFrames);
  } catch (error) {
    logTaggedError('作品回放归档', 'readFrameCount', `manifest 解析失败，改扫目录 root=${root}`, error);
  }
  // The highest number serves as the count, so gaps don't lower it: frames 1, 2 and 5 give 5.
  return (await highestNumber(joinPath(root, 'frames'))) ?? 0;
}

const timelineOf = (root: string) => joinPath(root, 'ai/timeline.json');
const assetsOf = (root: string) => joinPath(root, 'ai/assets');

const storedEvents = v.object({ events: v.array(v.unknown()) });

/** Returns the events unparsed, so that damaged ones are written back unchanged. */
async function readEvents(root: string): Promise<readonly unknown[]> {
  try {
    const text = await readText(timelineOf(root));
    // No file yet is the normal start of a timeline and isn't logged.
    return text === undefined ? [] : v.parse(storedEvents, JSON.parse(text)).events;
  } catch (error) {
    logTaggedError('作品回放归档', 'loadAiTimeline', `加载 AI 时间线失败 root=${root}`, error);
    return [];
  }
}

/** Oldest first. */
export async function loadAiTimeline(root: string): Promise<readonly PlaybackAiEvent[]> {
  const events = await Promise.all(
    (await readEvents(root)).map(async (stored): Promise<PlaybackAiEvent | undefined> => {
      const event = asJsonMap(stored);
      if (!event) return undefined;
      const { asset, anchor } = event;
      // Only digits with `.jpg` are accepted, such as `12.jpg`. So a name like `../12.jpg` can't
      // lead out of the assets folder.
      const path = typeof asset === 'string' && /^\d+\.jpg$/.test(asset) && joinPath(assetsOf(root), asset);
      const picture = path && (await fileExists(path)) ? path : undefined;
      // An unknown type is treated as `loading`, which may lack a picture.
      const type = event.type === 'result' ? 'result' : 'loading';
      // Keeps the promise that every `result` has a picture, even if its file was deleted later.
      if (type === 'result' && !picture) return undefined;
      return { type, anchor: typeof anchor === 'number' ? Math.trunc(anchor) : 0, picture };
    }),
  );
  return events.filter((event) => event !== undefined);
}

/** Locked across tabs, since each call adds to the same file. */
function record(
  canvasId: string,
  type: PlaybackAiEvent['type'],
  anchorFrameCount: number,
  picture: Blob | undefined,
): Promise<void> {
  const root = archiveRootOf(canvasId);
  // The choice of the asset's number belongs under the lock too, or two calls could take the same
  // one and overwrite each other's picture.
  return navigator.locks.request(`playback ${canvasId}`, async () => {
    const events = await readEvents(root);
    // `|| 0` catches NaN, which clamping alone may let through. 7.9 becomes 7, and -4 becomes 0.
    const anchor = clamp(Math.trunc(anchorFrameCount) || 0, 0, mostFrames);
    // One above the highest number: 7 leads to `8.jpg`, and an empty folder to `0.jpg`.
    const asset = picture && `${((await highestNumber(assetsOf(root))) ?? -1) + 1}.jpg`;
    // Written before the timeline, so that an interruption leaves an unused picture rather than an
    // event without one.
    if (picture) await writeFile(joinPath(assetsOf(root), asset!), picture);
    // Without a picture, `asset` is undefined and JSON leaves it out. The earlier events are
    // written back as they were read.
    await writeFile(timelineOf(root), JSON.stringify({ v: 1, events: [...events, { type, anchor, asset }] }));
  });
}

const tag = '原生设置业务桥';

const downloadTimeoutMs = 30_000;

export const playbackRequests: PlaybackRequests = {
  async ensurePlaybackArchive({ canvasId }) {
    if (!canvasId) return { ok: false, error: 'canvasId 为空' };
    try {
      const archiveRootPath = archiveRootOf(canvasId);
      // Only reads. Nothing is created for a canvas that has no archive yet.
      const frameCount = await readFrameCount(archiveRootPath);
      return { ok: true, archiveRootPath, frameCount, playbackExportSupported: true };
    } catch (error) {
      logTaggedError(tag, 'ensurePlaybackArchive', `失败 canvasId=${canvasId}`, error);
      return { ok: false, error: '回放归档初始化失败' };
    }
  },

  async recordPlaybackAiLoading({ canvasId, anchorFrameCount, previewImagePath }) {
    try {
      // Recorded even without a picture, since the anchor alone marks when the waiting began.
      await record(canvasId, 'loading', anchorFrameCount, await pictureAt(previewImagePath));
      return { ok: true };
    } catch (error) {
      logTaggedWarning(tag, 'recordPlaybackAiLoading', `失败 error=${String(error)}`);
      return { ok: false, error: '记录 AI loading 失败' };
    }
  },

  async recordPlaybackAiResult({ canvasId, anchorFrameCount, imagePath, imageUrl }) {
    try {
      // The local file comes first, and the download is tried only without one. A failed download
      // counts as no picture.
      const picture =
        (await pictureAt(imagePath)) ??
        (imageUrl ? await fetchPicture(imageUrl, downloadTimeoutMs).catch(() => undefined) : undefined);
      // Still a success for the page. The event would be dropped on reading anyway.
      if (!picture) return { ok: true, skipped: true };
      await record(canvasId, 'result', anchorFrameCount, picture);
      return { ok: true };
    } catch (error) {
      logTaggedWarning(tag, 'recordPlaybackAiResult', `失败 error=${String(error)}`);
      return { ok: false, error: '记录 AI result 失败' };
    }
  },
};

async function pictureAt(path: string | undefined): Promise<Blob | undefined> {
  const file = path ? await readFile(path) : undefined;
  // An empty file counts as none, so that a result can still be downloaded.
  return file?.size ? file : undefined;
}
