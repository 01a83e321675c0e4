import { removeFile, writePassingFile } from '../src/core/files.ts';
import { HostError, type ChannelEnd } from '../src/core/host/channel.ts';
import type { TimelapseMethods } from '../src/core/host/timelapse.ts';
import type { FilmEncoder } from './filmEncoder.ts';

interface Film {
  readonly path: string;
  readonly encoder: FilmEncoder;
}

const films = new Map<number, Film>();

function filmOf(sessionId: number): Film {
  const film = films.get(sessionId);
  if (!film) throw new HostError('NO_SESSION', `There is no film ${sessionId}`);
  return film;
}

export const loadFilmEncoder = () => import('./filmEncoder.ts');

export function answerTimelapse(host: ChannelEnd): void {
  host.channel<object, TimelapseMethods>('zenva.art/timelapse_video').answer({
    start: async ({ path, width, height, fps, sessionId }) => {
      const { FilmEncoder } = await loadFilmEncoder();
      films.set(sessionId, { path, encoder: await FilmEncoder.start(width, height, fps) });
    },

    appendRgbaFrame: ({ width, height, bytes, sessionId }) =>
      filmOf(sessionId).encoder.append(bytes, width, height),

    finish: async ({ sessionId }) => {
      const { path, encoder } = filmOf(sessionId);
      films.delete(sessionId);
      await writePassingFile(path, await encoder.finish());
      return path;
    },

    cancel: async ({ sessionId }) => {
      const film = films.get(sessionId);
      films.delete(sessionId);
      await film?.encoder.cancel();
      if (film) await removeFile(film.path);
    },
  });
}
