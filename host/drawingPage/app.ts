import {
  drawingPageChannel,
  type DrawingPageMethods,
  type DrawingPageRequests,
  type PageSession,
} from '../../src/core/drawingPage.ts';
import type { CallOptions, Channel, ChannelEnd } from '../../src/core/host.ts';

type Given<M extends keyof DrawingPageRequests> = Omit<
  Parameters<DrawingPageRequests[M]>[0],
  keyof PageSession
>;

/** The app, as the page speaks to it while one canvas is open. */
export class App {
  readonly #channel: Channel<DrawingPageRequests, DrawingPageMethods>;
  readonly #session: PageSession;

  constructor(host: ChannelEnd, canvasId: string) {
    this.#channel = host.channel(drawingPageChannel);
    this.#session = { canvasId, sessionId: crypto.randomUUID() };
  }

  ask<M extends keyof DrawingPageRequests>(
    method: M,
    given: Given<M>,
    options?: CallOptions,
  ): ReturnType<DrawingPageRequests[M]> {
    const channel = this.#channel as unknown as {
      call(method: M, given: object, options?: CallOptions): ReturnType<DrawingPageRequests[M]>;
    };
    return channel.call(method, { ...this.#session, ...given }, options);
  }

  /** Until the returned function is called. */
  onBrushesChanged(listener: () => void): () => void {
    return this.#channel.answer({
      brushCatalogInvalidated: ({ sessionId }) => {
        if (sessionId === this.#session.sessionId) listener();
      },
    });
  }
}
