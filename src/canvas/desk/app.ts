import type { DrawingPlace } from '../../brush/model/memory.ts';
import type { DrawingPageRequests, PageNotices } from '../../core/host/drawingPage.ts';
import type { PageSession } from '../../core/host/drawingPage/session.ts';
import type { CallOptions } from '../../core/host/channel.ts';

type Given<M extends keyof DrawingPageRequests> = Omit<
  Parameters<DrawingPageRequests[M]>[0],
  keyof PageSession
>;

/** The app, as the desk speaks to it while one canvas is open. */
export interface DeskApp {
  /** Whose page this is. */
  readonly place: DrawingPlace;
  ask<M extends keyof DrawingPageRequests>(
    method: M,
    given: Given<M>,
    options?: CallOptions,
  ): ReturnType<DrawingPageRequests[M]>;
  /** Until the returned function is called. */
  onNotice<N extends keyof PageNotices>(notice: N, listener: PageNotices[N]): () => void;
}
