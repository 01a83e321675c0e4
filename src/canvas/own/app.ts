import { listenToPageNotices } from '../../core/drawing/pageMessages.ts';
import type { DrawingPageRequests, PageNotices } from '../../core/host/drawingPage.ts';
import type { PageSession } from '../../core/host/drawingPage/session.ts';
import type { DeskApp } from '../desk/app.ts';
import type { PageBridge } from '../opening/bridge.ts';

type Listener = (told: PageSession) => void;

/** Connects the app's own drawing page to the same handlers as the host's page, but without a channel. */
export class OwnApp implements DeskApp {
  readonly pageKind = 'own';
  readonly #bridge: PageBridge;
  readonly #session: PageSession;
  readonly #listeners = new Set<readonly [notice: keyof PageNotices, listener: Listener]>();
  /** Stops listening to notices. */
  readonly stop: () => void;

  constructor(bridge: PageBridge, canvasId: string) {
    this.#bridge = bridge;
    this.#session = { canvasId, sessionId: crypto.randomUUID() };
    this.stop = listenToPageNotices((notice, told) => {
      if (told.sessionId !== this.#session.sessionId) return;
      for (const [heard, listener] of this.#listeners) if (heard === notice) listener(told);
    });
  }

  ask<M extends keyof DrawingPageRequests>(method: M, given: object): ReturnType<DrawingPageRequests[M]> {
    const answer = this.#bridge.answer(method, { ...this.#session, ...given });
    return answer as ReturnType<DrawingPageRequests[M]>;
  }

  onNotice<N extends keyof PageNotices>(notice: N, listener: PageNotices[N]): () => void {
    const entry = [notice, listener as Listener] as const;
    this.#listeners.add(entry);
    return () => this.#listeners.delete(entry);
  }
}
