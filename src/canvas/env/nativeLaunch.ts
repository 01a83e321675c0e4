import { CanvasExternalApplySessionRegistry } from '../../ai/externalApply.ts';
import {
  drawingPage,
  loadPageAnswers,
  type OpenCanvasAnswer,
  type PhysicalRect,
} from '../../core/drawingPage.ts';
import { readBytes, resolveStoredPath } from '../../core/files.ts';
import { logTaggedError, logTaggedInfo } from '../../core/log.ts';
import { goToLogin } from '../../core/navigation.ts';
import { container } from '../../core/state.ts';
import { authControllerProvider } from '../../account/session/authController.ts';
import { showOverlayToast } from '../../ui/notices.tsx';
import { canvasGoneMessage, canvasInUseMessage, holdCanvas } from '../documents/canvasLifecycle.ts';
import { CanvasStorage, type CanvasDocumentMeta } from '../documents/canvasList.ts';
import { exportWatermarkProvider } from '../documents/exportMarks.ts';
import { safeSegment } from '../layers/layerImages.ts';
import type { Size } from '../layers/layerRecord.ts';
import { NativeAiBusinessBridge } from './bridge.ts';
import { rememberOpenCanvas } from './reopening.ts';

const tag = '重构画布页';

/** Another tab that is about to leave the canvas, and work that is finished in the background, get this long. */
const patience = 2000;

/** Why a canvas could not be opened; the person has been told. */
export interface OpenProblem {
  readonly problem: string;
}

/** Settles when the canvas that is open now has been left. */
let leaving: Promise<void> | undefined;

/**
 * Has the host's drawing page open a canvas, and answers when the person has left it. The page grows out of the
 * element that shows the canvas.
 */
export async function openNativeCanvas(
  canvasId: string,
  size: Size,
  thumbnail?: Element | null,
): Promise<OpenCanvasAnswer | OpenProblem> {
  const sourceRect = thumbnail ? physicalRectOf(thumbnail) : undefined;
  const fail = (problem: string): OpenProblem => {
    showOverlayToast(problem);
    return { problem };
  };
  let release: (() => Promise<void>) | undefined;
  let unbind: (() => void) | undefined;
  let left: (() => void) | undefined;
  let forget: (() => void) | undefined;
  try {
    release = await holdCanvas(safeSegment(canvasId), patience);
    if (!release) return fail(canvasInUseMessage);
    const canvas = await CanvasStorage.findCanvasById(canvasId);
    // What is drawn on it would be in no list.
    if (!canvas && /^u\d+_/.test(canvasId)) return fail(canvasGoneMessage);
    // Whoever asks may not know it, and what lies outside would be cut off.
    const { width, height } = canvas ?? size;
    const previewBytes = await previewOf(canvas);
    const canvasName = canvas?.name.trim();
    // The engine has one document: with a second canvas in it, the first would be saved as that one.
    while (leaving) {
      await drawingPage.call('closeNativeNewCanvas');
      await leaving;
    }
    leaving = new Promise((resolve) => (left = resolve));
    forget = rememberOpenCanvas(canvasId);
    unbind = new NativeAiBusinessBridge(await loadPageAnswers()).bindNewCanvasNativeChannel();
    logTaggedInfo(tag, 'openNativeCanvas', `直启原生画布页 canvasId=${canvasId}`);
    const answer = await drawingPage.call(
      'openNativeNewCanvas',
      {
        canvasId,
        documentWidth: Math.trunc(width),
        documentHeight: Math.trunc(height),
        userId: container.read(authControllerProvider).value?.user?.id ?? 0,
        ...container.read(exportWatermarkProvider),
        ...(previewBytes && { previewBytes }),
        ...(sourceRect && { sourceRect }),
        ...(canvasName && { canvasName }),
      },
      { timeout: Infinity },
    );
    const { saved, errorCode } = answer;
    logTaggedInfo(
      tag,
      'openNativeCanvas',
      `原生画布页返回 canvasId=${canvasId} saved=${saved} errorCode=${errorCode}`,
    );
    if (errorCode === 'PHONE_BINDING_LOGIN_REQUIRED') goToLogin();
    void CanvasExternalApplySessionRegistry.end(canvasId);
    return answer;
  } catch (error) {
    logTaggedError(tag, 'openNativeCanvas', `原生画布页启动失败 canvasId=${canvasId}`, error);
    return fail('打开原生画布失败，请重试');
  } finally {
    forget?.();
    unbind?.();
    if (left) {
      leaving = undefined;
      left();
    }
    await release?.();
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

function physicalRectOf(element: Element): PhysicalRect | undefined {
  const box = element.getBoundingClientRect();
  const [left, top, width, height] = [box.left, box.top, box.width, box.height].map((length) =>
    Math.round(length * devicePixelRatio),
  ) as [number, number, number, number];
  return width > 0 && height > 0 ? { left, top, width, height } : undefined;
}
