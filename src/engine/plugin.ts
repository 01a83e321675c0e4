import { AppEvent, AppEventBus } from '../core/events.ts';
import { HostError, type Channel } from '../core/host/channel.ts';
import type { EngineErrorCode } from '../core/host/engine/errors.ts';
import { engineNotices, type EngineNotice } from '../core/host/engine/notices.ts';
import { enginePlugin, type BrushImageName, type PluginCalls } from '../core/host/engine/plugin.ts';
import { logTaggedError } from '../core/log.ts';
import { parseEngineNotice } from './notices.ts';

/** The codes of a brush's pictures. */
export const brushImageTypes = { head: 1, texture: 2 } as const;

const notices = new AppEvent<EngineNotice>('new_zenva_plugin/events');

/** Not logged, since callers retry. */
const whileDrawing: EngineErrorCode = 'STROKE_IN_PROGRESS';

const invoke: Channel<PluginCalls, object>['call'] = async (method, ...rest) => {
  try {
    return await enginePlugin.call(method, ...rest);
  } catch (error) {
    if (error instanceof HostError && error.code !== whileDrawing) {
      logTaggedError('Method通道', method, `调用失败 code=${error.code} message=${error.message}`);
    }
    throw error;
  }
};

/** The engine's channels that all canvases share. */
export const EnginePluginChannels = {
  /** Notices of all views. */
  notices,

  invoke,

  /** Polled while the engine starts, so it times out early, and failures aren't logged. */
  readDiagnostics(): Promise<unknown> {
    return enginePlugin.call('getDiagnostics', undefined, { timeout: 1000 }).catch(() => undefined);
  },

  /** The path of a picture that comes with the engine. */
  async resolveBrushImagePath(name: string, type: BrushImageName['type']): Promise<string | undefined> {
    return (await invoke('resolveBrushImagePath', { name, type })) || undefined;
  },
};

engineNotices.answer({
  event: (raw) => {
    try {
      AppEventBus.fire(notices, parseEngineNotice(raw));
    } catch (error) {
      logTaggedError('引擎事件', 'parseEngineEvent', '事件无法读取，已忽略', error);
    }
  },
});
