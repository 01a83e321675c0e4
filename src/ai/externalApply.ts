import { isLoggedIn } from '../account/session/authController.ts';
import { isSessionEnding } from '../account/session/endSession.ts';
import { keyOf, layerBox } from '../core/canvasRecords.ts';
import { isLocalFile, joinPath, writeFile } from '../core/files.ts';
import { asJsonMap, textOrEmpty } from '../core/json.ts';
import { AppLogger, logTaggedError, logTaggedInfo } from '../core/log.ts';
import { userMessage } from '../core/problem.ts';
import { temporaryFolder } from '../media/pickMedia.ts';
import { fetchPicture } from '../media/pictureBytes.ts';
import { loadReceiver, type WaitingEditor } from './waitingEditor.ts';

/*
 * Canvases that were opened for somebody else, who waits for a picture: the editor of a role for its three views. Such a
 * canvas is one like any other, with a note of where it belongs. The note is stored, so the way back is still known when
 * the app was reloaded meanwhile.
 */

interface ExternalApplySession {
  readonly purpose: 'roleThreeView';
  readonly editor: WaitingEditor;
}

const tag = '画板外部应用会话';
const noteKey = (canvasId: string) => keyOf(canvasId, 'opened_for');

export const CanvasExternalApplySessionRegistry = {
  async register(canvasId: string, { roleId, draftId }: WaitingEditor): Promise<void> {
    await layerBox.put(noteKey(canvasId), { purpose: 'roleThreeView', roleId, draftId });
    logTaggedInfo(tag, 'CanvasExternalApplySessionRegistry.register', `会话已注册，画布ID: ${canvasId}`);
  },

  async sessionFor(canvasId: string): Promise<ExternalApplySession | undefined> {
    const note = asJsonMap(await layerBox.get(noteKey(canvasId)));
    if (note?.purpose !== 'roleThreeView') return undefined;
    const [roleId, draftId] = [note.roleId, note.draftId].map((id) => textOrEmpty(id) || undefined);
    return { purpose: note.purpose, editor: { roleId, draftId } };
  },

  /** The canvas has been left: from now on it belongs to nobody. */
  async end(canvasId: string): Promise<void> {
    // Who signs out on the canvas finds it as it was.
    if (isSessionEnding() || !isLoggedIn()) return;
    try {
      const session = await this.sessionFor(canvasId);
      if (!session) return;
      await layerBox.delete(noteKey(canvasId));
      (await loadReceiver()).comeBack(canvasId, session.editor);
    } catch (error) {
      logTaggedError(tag, 'CanvasExternalApplySessionRegistry.end', `未能返回，画布ID: ${canvasId}`, error);
    }
  },
};

interface ExternalApplyOutcome {
  /** Somebody waits for a picture of this canvas: it becomes no layer. */
  readonly handled: boolean;
  /** They have it, so there is nothing left to do here. */
  readonly closeAfterApply: boolean;
  readonly errorMessage?: string;
}

export const CanvasExternalApplyCoordinator = {
  /** Hands a picture to whoever waits for one of this canvas. */
  async completeFromGeneratedImage(canvasId: string, imagePath: string): Promise<ExternalApplyOutcome> {
    const place = `[${tag}][CanvasExternalApplyCoordinator.completeFromGeneratedImage]`;
    const session = await CanvasExternalApplySessionRegistry.sessionFor(canvasId);
    if (!session) return { handled: false, closeAfterApply: false };
    try {
      const path = isLocalFile(imagePath) ? imagePath : await persistThreeView(await fetchPicture(imagePath));
      const receiver = await loadReceiver();
      await receiver.take(session.editor, path);
      AppLogger.info(`${place} 已用生成图回传，画布ID: ${canvasId}`);
      return { handled: true, closeAfterApply: true };
    } catch (error) {
      AppLogger.error(`${place} 生成图落盘失败，画布ID: ${canvasId}`, error);
      const errorMessage = userMessage(error) ?? '应用图片落盘失败，请重试';
      return { handled: true, closeAfterApply: false, errorMessage };
    }
  },
};

/** Keeps a picture as long as this tab, in which an editor copies it to its draft. */
export async function persistThreeView(picture: Blob): Promise<string> {
  const path = joinPath(await temporaryFolder(), `three_view_${Date.now()}.png`);
  await writeFile(path, picture);
  return path;
}
