/** Carried by every request of the page, and by every notice to it: those of another session count for nothing. */
export interface PageSession {
  readonly canvasId: string;
  /** Made by the page, for as long as it is open. */
  readonly sessionId: string;
}

export type Answer<R> = Promise<R | Refusal>;
interface Refusal {
  readonly ok: false;
  /** For the person. */
  readonly error?: string;
  /** A newer request has taken its place, so nobody need hear of it. */
  readonly stale?: true;
}
