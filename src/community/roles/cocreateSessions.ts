import * as v from 'valibot';
import { AppLogger } from '../../core/log.ts';
import { preferences } from '../../core/storage.ts';
import { text } from '../../data/schema.ts';

/** Links a canvas to the role it was started from, so that posts with the canvas name the role. */
interface RoleCocreateSession {
  readonly canvasId: string;
  readonly roleId: string;
  /** Path of the role's picture on this device. */
  readonly referenceAsset: string;
  /** ISO 8601. */
  readonly createdAt: string;
}

const sessionSchema = v.object({ canvasId: text, roleId: text, referenceAsset: text, createdAt: text });

const keyOf = (canvasId: string) => `role_cocreate_session_${canvasId}`;

/** Sessions are deleted with their canvas. */
export const RoleCocreateSessionRepository = {
  attach(canvasId: string, roleId: string, referenceAsset: string): void {
    const session = { canvasId, roleId, referenceAsset, createdAt: new Date().toISOString() };
    preferences.set(keyOf(canvasId), JSON.stringify(session satisfies RoleCocreateSession));
    // Preferences only log a failed write.
    if (!this.sessionForCanvas(canvasId)) throw new Error('共创记录未能保存');
    AppLogger.info(
      `[角色共创会话][RoleCocreateSessionRepository.attach] 会话已持久化，角色ID: ${roleId}，画布ID: ${canvasId}`,
    );
  },

  sessionForCanvas(canvasId: string): RoleCocreateSession | undefined {
    const stored = preferences.getString(keyOf(canvasId));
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
    preferences.remove(keyOf(canvasId));
  },
};
