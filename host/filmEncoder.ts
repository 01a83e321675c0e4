import {
  BufferTarget,
  getFirstEncodableVideoCodec,
  Mp4OutputFormat,
  Output,
  QUALITY_HIGH,
  VideoSample,
  VideoSampleSource,
} from 'mediabunny';
import { HostError } from '../src/core/host/channel.ts';

/** Encodes one film with the browser's own encoder. */
export class FilmEncoder {
  readonly #target = new BufferTarget();
  readonly #output = new Output({ format: new Mp4OutputFormat(), target: this.#target });
  readonly #source: VideoSampleSource;
  readonly #fps: number;
  #frames = 0;

  private constructor(source: VideoSampleSource, fps: number) {
    this.#source = source;
    this.#fps = fps;
    this.#output.addVideoTrack(source, { frameRate: fps });
  }

  static async start(width: number, height: number, fps: number): Promise<FilmEncoder> {
    // Prefer codecs that play everywhere. Some open-source browsers can only encode the others.
    const codec = await getFirstEncodableVideoCodec(['avc', 'hevc', 'vp9', 'av1'], { width, height });
    if (!codec) throw new HostError('NO_ENCODER', 'The browser writes no films');
    const film = new FilmEncoder(new VideoSampleSource({ codec, quality: QUALITY_HIGH }), fps);
    await film.#output.start();
    return film;
  }

  /** RGBA, not premultiplied. */
  async append(bytes: Uint8Array<ArrayBuffer>, width: number, height: number): Promise<void> {
    const sample = new VideoSample(bytes, {
      format: 'RGBA',
      codedWidth: width,
      codedHeight: height,
      timestamp: this.#frames / this.#fps,
      duration: 1 / this.#fps,
    });
    this.#frames += 1;
    await this.#source.add(sample);
    sample.close();
  }

  async finish(): Promise<ArrayBuffer> {
    await this.#output.finalize();
    return this.#target.buffer!;
  }

  cancel(): Promise<void> {
    return this.#output.cancel();
  }
}
