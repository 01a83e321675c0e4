import { drawingPage, type PageAnswers, type PageNotices } from '../host/drawingPage.ts';
import type { PageSession } from '../host/drawingPage/session.ts';

type NoticeListener = (notice: keyof PageNotices, data: PageSession) => void;
let ownPage: NoticeListener | undefined;

/** For the app's own drawing page, which gets all notices instead of the host's. Returns a function to stop. */
export function listenToPageNotices(listener: NoticeListener): () => void {
  ownPage = listener;
  return () => {
    if (ownPage === listener) ownPage = undefined;
  };
}

/** Sends a notice to the page that has the open canvas. Fails if there is none. */
export async function notifyPage<N extends keyof PageNotices>(
  notice: N,
  data: Parameters<PageNotices[N]>[0],
): Promise<void> {
  if (ownPage) ownPage(notice, data);
  else await (drawingPage.call as (notice: N, data: PageSession) => Promise<void>)(notice, data);
}

let loadAnswers: () => Promise<Partial<PageAnswers>> = async () => ({});

/** Set once, at start-up. The answers are in higher layers, and load when a canvas opens. */
export function connectDrawingPage(load: typeof loadAnswers): void {
  loadAnswers = load;
}

export const loadPageAnswers = (): Promise<Partial<PageAnswers>> => loadAnswers();
