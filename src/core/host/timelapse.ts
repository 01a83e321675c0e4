import { app } from './channel.ts';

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

export const timelapse = app.channel<TimelapseMethods>('zenva.art/timelapse_video');
