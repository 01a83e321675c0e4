/** Part of every request and notice. Those of another session are ignored. */
export interface PageSession {
  readonly canvasId: string;
  /** Created by the page when it opens. */
  readonly sessionId: string;
}

export type Answer<R> = Promise<R | Refusal>;
interface Refusal {
  readonly ok: false;
  /** For the user. */
  readonly error?: string;
  /** Superseded by a newer request, so there is nothing to report. */
  readonly stale?: true;
}
