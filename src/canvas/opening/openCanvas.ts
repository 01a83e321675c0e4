import { returnToEditor } from '../../ai/externalApply.ts';
import type { DrawingPageKind } from '../../brush/model/memory.ts';
import { loadPageAnswers } from '../../core/drawing/pageMessages.ts';
import { type OpenCanvasAnswer, type OpenCanvasRequest } from '../../core/host/drawingPage.ts';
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
  lockTimeoutMs,
} from '../documents/canvasLifecycle.ts';
import { CanvasStorage, ownerOf, type CanvasDocumentMeta } from '../documents/canvasList.ts';
import { exportWatermarkProvider } from '../documents/files/exportMarks.ts';
import { safeSegment } from '../layers/layerImages.ts';
import { PageBridge } from './bridge.ts';
import { forgetCanvasToReopen, rememberOpenCanvas } from './reopening.ts';
import { lockEngine } from './engineLock.ts';

const tag = '重构画布页';

/** A link to a canvas can be opened anywhere, but the canvas exists only on the device where it was drawn. */
const notHereMessage = '这台设备上没有这张画布：它可能在另一台设备上，或已被删除';

export interface OpenProblem {
  /** Tells the user why the canvas can't be opened. */
  readonly problem: string;
}

interface OpeningPage {
  readonly pageKind: DrawingPageKind;
  /** Resolves when the user has left the canvas. The page sends its requests to the bridge. */
  open(request: OpenCanvasRequest, bridge: PageBridge): Promise<OpenCanvasAnswer>;
  /** Saves the canvas and closes the page. */
  close(): Promise<unknown>;
}

/**
 * Opens a canvas on a page, and resolves when the user has left it. Until then, no other tab can open the canvas, and
 * no other page can use the engine.
 */
export async function openCanvasOn(
  page: OpeningPage,
  canvasId: string,
  /** The size of a canvas that isn't in the list. Without it, the canvas must be in the list. */
  fallback?: Size,
): Promise<OpenCanvasAnswer | OpenProblem> {
  const { pageKind } = page;
  const cleanups: (() => unknown)[] = [forgetCanvasToReopen];
  try {
    const unlock = await lockCanvas(safeSegment(canvasId), lockTimeoutMs);
    if (!unlock) return { problem: canvasInUseMessage };
    cleanups.push(unlock);
    const canvas = await CanvasStorage.findCanvasById(canvasId);
    // Drawings on an unlisted canvas could never be found again.
    if (!canvas && !fallback) return { problem: notHereMessage };
    if (!canvas && ownerOf(canvasId) !== undefined) return { problem: canvasGoneMessage };
    // Prefer the listed size: with a wrong one, pixels outside would be cut off.
    const { width, height } = (canvas ?? fallback)!;
    const previewBytes = await previewOf(canvas);
    const canvasName = canvas?.name.trim();
    let isWanted = true;
    const close = () => {
      isWanted = false;
      return page.close();
    };
    cleanups.push(await lockEngine(close));
    const answers = await loadPageAnswers();
    if (!isWanted) return { saved: false };
    const bridge = new PageBridge(answers, pageKind);
    cleanups.push(() => bridge.end(), rememberOpenCanvas(canvasId, pageKind));
    logTaggedInfo(tag, 'openCanvasOn', `打开画布页 canvasId=${canvasId} place=${pageKind}`);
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
    // Last, since the screen that opened the canvas may want to read or delete it.
    cleanups.unshift(() => void returnToEditor(canvasId));
    return answer;
  } catch (error) {
    logTaggedError(tag, 'openCanvasOn', `画布页启动失败 canvasId=${canvasId}`, error);
    return { problem: '画布未能打开，请重试' };
  } finally {
    for (const cleanup of cleanups.toReversed()) await cleanup();
    // Closed tabs may have left outdated previews.
    void finishInterruptedWork();
  }
}

/** A missing preview must not keep the canvas from opening. */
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
