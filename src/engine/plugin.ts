import { AppEvent, AppEventBus } from '../core/events.ts';
import type { JsonMap } from '../core/json.ts';
import { app, HostError, type CallOptions } from '../core/host/channel.ts';
import { logTaggedError } from '../core/log.ts';
import { parseEngineEvent, type EngineEvent } from './events.ts';

/** The engine's codes of what a brush does. */
export const ZenvaBrushDrawMode = { draw: 1, eraser: 2 } as const;
export type ZenvaBrushDrawMode = (typeof ZenvaBrushDrawMode)[keyof typeof ZenvaBrushDrawMode];

/** The engine's codes of the pictures that belong to its brushes. */
export const ZenvaBrushImageType = { head: 1, texture: 2, preview: 3 } as const;
export type ZenvaBrushImageType = (typeof ZenvaBrushImageType)[keyof typeof ZenvaBrushImageType];

export interface BrushSettings {
  /** The brush in the engine's own keys. */
  readonly properties: JsonMap;
  readonly drawMode: ZenvaBrushDrawMode;
  /** Head or texture have changed, so the engine has to make them anew. */
  readonly resetImage: boolean;
  /** False while the person still moves a slider. */
  readonly isEnded: boolean;
}

const calls = app.channel<Record<string, (argument: unknown) => unknown>>('new_zenva_plugin');
const events = new AppEvent<EngineEvent>('new_zenva_plugin/events');

/** The way to the engine that all canvases share. */
export const EnginePluginChannels = {
  /** Events of all views. */
  events,

  async invoke(method: string, argument?: unknown, options?: CallOptions): Promise<unknown> {
    try {
      return await calls.call(method, argument, options);
    } catch (error) {
      // Who asks while somebody draws asks again.
      if (error instanceof HostError && error.code !== 'STROKE_IN_PROGRESS') {
        logTaggedError('Method通道', method, `调用失败 code=${error.code} message=${error.message}`);
      }
      throw error;
    }
  },

  /** They are asked for again and again while the engine starts, so nobody waits long, and failures aren't logged. */
  readDiagnostics(): Promise<unknown> {
    return calls.call('getDiagnostics', undefined, { timeout: 1000 }).catch(() => undefined);
  },

  /** Where a picture that comes with the engine lies as a file. */
  async resolveBrushImagePath(name: string, type: ZenvaBrushImageType): Promise<string | undefined> {
    const path = await EnginePluginChannels.invoke('resolveBrushImagePath', { name, type });
    return typeof path === 'string' && path ? path : undefined;
  },
};

app.channel<object, { event: (raw: unknown) => void }>('new_zenva_plugin/events').answer({
  event: (raw) => {
    try {
      AppEventBus.fire(events, parseEngineEvent(raw));
    } catch (error) {
      logTaggedError('引擎事件', 'parseEngineEvent', '事件无法读取，已忽略', error);
    }
  },
});
