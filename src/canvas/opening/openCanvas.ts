import { CanvasExternalApplySessionRegistry } from '../../ai/externalApply.ts';
import type { DrawingPlace } from '../../brush/model/memory.ts';
import {
  loadPageAnswers,
  type OpenCanvasAnswer,
  type OpenCanvasRequest,
} from '../../core/host/drawingPage.ts';
import { readBytes, resolveStoredPath } from '../../core/files.ts';
import { logTaggedError, logTaggedInfo } from '../../core/log.ts';
import { goToLogin } from '../../core/navigation.ts';
import type { Size } from '../../core/pixels/geometry.ts';
import { container } from '../../core/state.ts';
import { authControllerProvider } from '../../account/session/authController.ts';
import {
  canvasGoneMessage,
  canvasInUseMessage,
  finishInterruptedWork,
  lockCanvas,
} from '../documents/canvasLifecycle.ts';
import { CanvasStorage, type CanvasDocumentMeta } from '../documents/canvasList.ts';
import { exportWatermarkProvider } from '../documents/files/exportMarks.ts';
import { safeSegment } from '../layers/layerImages.ts';
import { NativeAiBusinessBridge } from './bridge.ts';
import { rememberOpenCanvas } from './reopening.ts';
import { lockEngine } from './engineLock.ts';

const tag = '重构画布页';

/** Another tab that is about to leave the canvas, and work that is finished in the background, get this long. */
const patience = 2000;

/** Canvases lie only on the device that they were drawn on, but their addresses can go elsewhere. */
const notHereMessage = '这台设备上没有这张画布：它可能在另一台设备上，或已被删除';

/** Why a canvas could not be opened. */
export interface OpenProblem {
  readonly problem: string;
}

/** A page that a canvas can be opened on. */
interface OpeningPage {
  readonly place: DrawingPlace;
  /** Answers when the person has left the canvas. The page asks the bridge for all that belongs to the app. */
  open(request: OpenCanvasRequest, bridge: NativeAiBusinessBridge): Promise<OpenCanvasAnswer>;
  /** Saves the canvas and closes the page. */
  close(): Promise<unknown>;
}

/**
 * Opens a canvas on a page, and answers when the person has left it. All that time no other tab can have the canvas,
 * and no other page the engine.
 */
export async function openCanvasOn(
  page: OpeningPage,
  canvasId: string,
  /** For a canvas that isn't in the list; without one, it must be. */
  fallback?: Size,
): Promise<OpenCanvasAnswer | OpenProblem> {
  const { place } = page;
  /** In the order in which they were taken. */
  const held: (() => unknown)[] = [];
  try {
    const release = await lockCanvas(safeSegment(canvasId), patience);
    if (!release) return { problem: canvasInUseMessage };
    held.push(release);
    const canvas = await CanvasStorage.findCanvasById(canvasId);
    // What is drawn on it would be in no list.
    if (!canvas && !fallback) return { problem: notHereMessage };
    if (!canvas && /^u\d+_/.test(canvasId)) return { problem: canvasGoneMessage };
    // Whoever asks may not know the size, and what lies outside would be cut off.
    const { width, height } = (canvas ?? fallback)!;
    const previewBytes = await previewOf(canvas);
    const canvasName = canvas?.name.trim();
    let isWanted = true;
    const close = () => {
      isWanted = false;
      return page.close();
    };
    held.push(await lockEngine(close));
    const answers = await loadPageAnswers();
    if (!isWanted) return { saved: false };
    const bridge = new NativeAiBusinessBridge(answers, place);
    held.push(() => bridge.end(), rememberOpenCanvas(canvasId, place));
    logTaggedInfo(tag, 'openCanvasOn', `打开画布页 canvasId=${canvasId} place=${place}`);
    const request = {
      canvasId,
      documentWidth: Math.trunc(width),
      documentHeight: Math.trunc(height),
      userId: container.read(authControllerProvider).value?.user?.id ?? 0,
      ...container.read(exportWatermarkProvider),
      ...(previewBytes && { previewBytes }),
      ...(canvasName && { canvasName }),
    };
    const answer = await page.open(request, bridge);
    const { saved, errorCode } = answer;
    const outcome = `canvasId=${canvasId} saved=${saved} errorCode=${errorCode}`;
    logTaggedInfo(tag, 'openCanvasOn', `画布页返回 ${outcome}`);
    if (errorCode === 'PHONE_BINDING_LOGIN_REQUIRED') goToLogin();
    void CanvasExternalApplySessionRegistry.end(canvasId);
    return answer;
  } catch (error) {
    logTaggedError(tag, 'openCanvasOn', `画布页启动失败 canvasId=${canvasId}`, error);
    return { problem: '打开原生画布失败，请重试' };
  } finally {
    for (const letGo of held.toReversed()) await letGo();
    // A tab that ended before its last save of all has left an old preview.
    void finishInterruptedWork();
  }
}

/** A canvas opens without its preview, too. */
async function previewOf(
  canvas: CanvasDocumentMeta | undefined,
): Promise<Uint8Array<ArrayBuffer> | undefined> {
  try {
    const path = canvas?.previewImagePath;
    const bytes = path ? await readBytes(resolveStoredPath(path)) : undefined;
    return bytes?.length ? bytes : undefined;
  } catch (error) {
    logTaggedError(tag, 'previewOf', `读取进页预览失败 canvasId=${canvas?.id}`, error);
    return undefined;
  }
}
