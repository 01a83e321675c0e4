import { timelapse } from '../core/host/timelapse.ts';

export const timelapseSize = { width: 1920, height: 1080 } as const;
const framesPerSecond = 2;

let lastSessionId = 0;

/** The host writes the video, frame by frame. */
export const TimelapseVideoEncoder = {
  async start(path: string): Promise<number> {
    lastSessionId += 1;
    const sessionId = lastSessionId;
    await timelapse.call('start', { path, ...timelapseSize, fps: framesPerSecond, sessionId });
    return sessionId;
  },

  appendRgbaFrame: (bytes: Uint8Array<ArrayBuffer>, sessionId: number): Promise<void> =>
    timelapse.call('appendRgbaFrame', { ...timelapseSize, bytes, sessionId }),

  async finish(sessionId: number): Promise<string> {
    const path = await timelapse.call('finish', { sessionId }, { timeout: Infinity });
    if (!path) throw new Error('编码完成但未返回视频路径');
    return path;
  },

  /** Deletes what was written. */
  async cancel(sessionId: number): Promise<void> {
    await timelapse.call('cancel', { sessionId }).catch(() => undefined);
  },
};
