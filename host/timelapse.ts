import type { BufferTarget, Output, VideoSampleSource } from 'mediabunny';
import { removeFile, writePassingFile } from '../src/core/files.ts';
import { HostError, type ChannelEnd } from '../src/core/host.ts';
import type { TimelapseMethods } from '../src/media/timelapse.ts';

interface Film {
  readonly path: string;
  readonly fps: number;
  readonly output: Output;
  readonly target: BufferTarget;
  readonly source: VideoSampleSource;
  frames: number;
}

const films = new Map<number, Film>();

function filmOf(sessionId: number): Film {
  const film = films.get(sessionId);
  if (!film) throw new HostError('NO_SESSION', `There is no film ${sessionId}`);
  return film;
}

const loadEncoder = () => import('mediabunny');

/** Writes films by the browser's own encoder. */
export function answerTimelapse(host: ChannelEnd): void {
  host.channel<object, TimelapseMethods>('zenva.art/timelapse_video').answer({
    start: async ({ path, width, height, fps, sessionId }) => {
      const encoder = await loadEncoder();
      // The first ones play everywhere; free browsers write only the others.
      const codec = await encoder.getFirstEncodableVideoCodec(['avc', 'hevc', 'vp9', 'av1'], {
        width,
        height,
      });
      if (!codec) throw new HostError('NO_ENCODER', 'The browser writes no films');
      const target = new encoder.BufferTarget();
      const output = new encoder.Output({ format: new encoder.Mp4OutputFormat(), target });
      const source = new encoder.VideoSampleSource({ codec, quality: encoder.QUALITY_HIGH });
      output.addVideoTrack(source, { frameRate: fps });
      await output.start();
      films.set(sessionId, { path, fps, output, target, source, frames: 0 });
    },

    appendRgbaFrame: async ({ width, height, bytes, sessionId }) => {
      const film = filmOf(sessionId);
      const { VideoSample } = await loadEncoder();
      const sample = new VideoSample(bytes, {
        format: 'RGBA',
        codedWidth: width,
        codedHeight: height,
        timestamp: film.frames / film.fps,
        duration: 1 / film.fps,
      });
      film.frames += 1;
      await film.source.add(sample);
      sample.close();
    },

    finish: async ({ sessionId }) => {
      const { path, output, target } = filmOf(sessionId);
      films.delete(sessionId);
      await output.finalize();
      await writePassingFile(path, target.buffer!);
      return path;
    },

    cancel: async ({ sessionId }) => {
      const film = films.get(sessionId);
      films.delete(sessionId);
      await film?.output.cancel();
      if (film) await removeFile(film.path);
    },
  });
}
