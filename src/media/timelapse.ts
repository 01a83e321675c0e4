import { timelapse } from '../core/host/timelapse.ts';

export const filmSize = { width: 1920, height: 1080 } as const;
/** Frames a second. */
const filmSpeed = 2;

/** 0 while none is open. */
let currentSessionId = 0;

const end = (sessionId: number) => {
  if (sessionId === currentSessionId) currentSessionId = 0;
};

/** Has the host write a film, picture by picture. */
export const TimelapseVideoEncoder = {
  async start(path: string): Promise<number> {
    currentSessionId += 1;
    const sessionId = currentSessionId;
    await timelapse.call('start', { path, ...filmSize, fps: filmSpeed, sessionId });
    return sessionId;
  },

  appendRgbaFrame: (bytes: Uint8Array<ArrayBuffer>, sessionId: number): Promise<void> =>
    timelapse.call('appendRgbaFrame', { ...filmSize, bytes, sessionId }),

  async finish(sessionId: number): Promise<string> {
    const path = await timelapse.call('finish', { sessionId }, { timeout: Infinity });
    end(sessionId);
    if (!path) throw new Error('编码完成但未返回视频路径');
    return path;
  },

  /** What was written is gone. */
  async cancel(sessionId: number): Promise<void> {
    end(sessionId);
    await timelapse.call('cancel', { sessionId }).catch(() => undefined);
  },
};
