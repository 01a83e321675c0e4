import * as v from 'valibot';
import { AppLogger } from '../../core/log.ts';
import { SpUtil } from '../../core/storage.ts';
import { text } from '../../data/schema.ts';

/** With which role a canvas was begun: a post that shows the canvas names it. */
export interface RoleCocreateSession {
  readonly canvasId: string;
  readonly roleId: string;
  /** The picture of the role that the canvas began with, as a path on the device. */
  readonly referenceAsset: string;
  /** As ISO 8601. */
  readonly createdAt: string;
}

const sessionSchema = v.object({ canvasId: text, roleId: text, referenceAsset: text, createdAt: text });

const keyOf = (canvasId: string) => `role_cocreate_session_${canvasId}`;

/** What is known of the canvases that were begun with a role. It goes when the canvas is deleted. */
export const RoleCocreateSessionRepository = {
  attach(canvasId: string, roleId: string, referenceAsset: string): void {
    const session = { canvasId, roleId, referenceAsset, createdAt: new Date().toISOString() };
    SpUtil.set(keyOf(canvasId), JSON.stringify(session satisfies RoleCocreateSession));
    // Preferences that have no room left only write to the log.
    if (!this.sessionForCanvas(canvasId)) throw new Error('共创记录未能保存');
    AppLogger.info(
      `[角色共创会话][RoleCocreateSessionRepository.attach] 会话已持久化，角色ID: ${roleId}，画布ID: ${canvasId}`,
    );
  },

  sessionForCanvas(canvasId: string): RoleCocreateSession | undefined {
    const stored = SpUtil.getString(keyOf(canvasId));
    if (!stored) return undefined;
    try {
      const session = v.parse(sessionSchema, JSON.parse(stored));
      return session.canvasId === canvasId ? session : undefined;
    } catch (error) {
      AppLogger.error(
        `[角色共创会话][RoleCocreateSessionRepository.sessionForCanvas] 恢复会话失败，画布ID: ${canvasId}`,
        error,
      );
      return undefined;
    }
  },

  remove(canvasId: string): void {
    SpUtil.remove(keyOf(canvasId));
  },
};
