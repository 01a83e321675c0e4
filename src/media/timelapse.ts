import { app } from '../core/host/channel.ts';

export const filmSize = { width: 1920, height: 1080 } as const;
/** Frames a second. */
const filmSpeed = 2;

type Session = { readonly sessionId: number };

export type TimelapseMethods = {
  /** Fails with `NO_ENCODER` where the device can write no films. */
  start: (
    film: Session & {
      readonly path: string;
      readonly width: number;
      readonly height: number;
      readonly fps: number;
    },
  ) => void | Promise<void>;
  /** Straight RGBA, rows from top to bottom; one after the other. */
  appendRgbaFrame: (
    frame: Session & {
      readonly width: number;
      readonly height: number;
      readonly bytes: Uint8Array<ArrayBuffer>;
    },
  ) => void | Promise<void>;
  /** Answers where the film lies. */
  finish: (session: Session) => string | Promise<string>;
  cancel: (session: Session) => void | Promise<void>;
};

const channel = app.channel<TimelapseMethods>('zenva.art/timelapse_video');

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
    await channel.call('start', { path, ...filmSize, fps: filmSpeed, sessionId });
    return sessionId;
  },

  appendRgbaFrame: (bytes: Uint8Array<ArrayBuffer>, sessionId: number): Promise<void> =>
    channel.call('appendRgbaFrame', { ...filmSize, bytes, sessionId }),

  async finish(sessionId: number): Promise<string> {
    const path = await channel.call('finish', { sessionId }, { timeout: Infinity });
    end(sessionId);
    if (!path) throw new Error('编码完成但未返回视频路径');
    return path;
  },

  /** What was written is gone. */
  async cancel(sessionId: number): Promise<void> {
    end(sessionId);
    await channel.call('cancel', { sessionId }).catch(() => undefined);
  },
};
