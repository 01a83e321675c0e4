import type { DrawingPageKind } from '../../brush/model/memory.ts';
import type { DrawingPageRequests, PageNotices } from '../../core/host/drawingPage.ts';
import type { PageSession } from '../../core/host/drawingPage/session.ts';
import type { CallOptions } from '../../core/host/channel.ts';

type Given<M extends keyof DrawingPageRequests> = Omit<
  Parameters<DrawingPageRequests[M]>[0],
  keyof PageSession
>;

/** How the desk reaches the app while a canvas is open. */
export interface DeskApp {
  /** Whether the page is the host's or the app's own. */
  readonly pageKind: DrawingPageKind;
  ask<M extends keyof DrawingPageRequests>(
    method: M,
    given: Given<M>,
    options?: CallOptions,
  ): ReturnType<DrawingPageRequests[M]>;
  /** Returns a function that removes the listener. */
  onNotice<N extends keyof PageNotices>(notice: N, listener: PageNotices[N]): () => void;
}
