import { app } from './channel.ts';

type Session = { readonly sessionId: number };

export type TimelapseMethods = {
  /** Fails with `NO_ENCODER` if the device can't encode films. */
  start: (
    film: Session & {
      readonly path: string;
      readonly width: number;
      readonly height: number;
      readonly fps: number;
    },
  ) => void | Promise<void>;
  /** RGBA, not premultiplied, rows from top to bottom. Frames come in order. */
  appendRgbaFrame: (
    frame: Session & {
      readonly width: number;
      readonly height: number;
      readonly bytes: Uint8Array<ArrayBuffer>;
    },
  ) => void | Promise<void>;
  /** Answers the film's path. */
  finish: (session: Session) => string | Promise<string>;
  cancel: (session: Session) => void | Promise<void>;
};

export const timelapse = app.channel<TimelapseMethods>('zenva.art/timelapse_video');
