import type { DeskApp } from '../../src/canvas/desk/app.ts';
import {
  drawingPage,
  type DrawingPageMethods,
  type DrawingPageRequests,
  type PageNotices,
} from '../../src/core/host/drawingPage.ts';
import type { PageSession } from '../../src/core/host/drawingPage/session.ts';
import type { CallOptions, Channel, ChannelEnd } from '../../src/core/host/channel.ts';

/** Reaches the app over the channel. */
export class App implements DeskApp {
  readonly pageKind = 'host';
  readonly #channel: Channel<DrawingPageRequests, DrawingPageMethods>;
  readonly #session: PageSession;
  /** The session has ended, so the app no longer answers. */
  #isOver = false;

  constructor(host: ChannelEnd, canvasId: string) {
    this.#channel = host.channel(drawingPage.name);
    this.#session = { canvasId, sessionId: crypto.randomUUID() };
  }

  ask<M extends keyof DrawingPageRequests>(
    method: M,
    given: object,
    options?: CallOptions,
  ): ReturnType<DrawingPageRequests[M]> {
    if (method === 'completeExit') this.#isOver = true;
    const channel = this.#channel as unknown as {
      call(method: M, given: object, options?: CallOptions): ReturnType<DrawingPageRequests[M]>;
    };
    return channel.call(method, { ...this.#session, ...given }, options);
  }

  onNotice<N extends keyof PageNotices>(notice: N, listener: PageNotices[N]): () => void {
    const hear = (told: PageSession) => {
      if (!this.#isOver && told.sessionId === this.#session.sessionId)
        (listener as (told: PageSession) => void)(told);
    };
    return this.#channel.answer({ [notice]: hear } as Partial<DrawingPageMethods>);
  }
}
