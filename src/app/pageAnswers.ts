import { aiRequests } from '../ai/pageRequests.ts';
import { catalogRequests } from '../brush/store/catalogActions.ts';
import { brushEditRequests } from '../brush/store/editing.ts';
import { brushRequests } from '../brush/store/pageRequests.ts';
import { exportRequests } from '../canvas/documents/files/exportImage.ts';
import { pictureRequests } from '../canvas/documents/files/insertedPictures.ts';
import { playbackRequests } from '../canvas/documents/playback/archive.ts';
import { filmRequests } from '../canvas/documents/playback/film.ts';
import { projectRequests } from '../canvas/documents/files/projectFile.ts';
import type { PageAnswers } from '../core/host/drawingPage.ts';

/** Handles the requests of the host's drawing page. */
export const pageAnswers: PageAnswers = {
  ...aiRequests,
  ...brushRequests,
  ...brushEditRequests,
  ...catalogRequests,
  ...pictureRequests,
  ...exportRequests,
  ...projectRequests,
  ...playbackRequests,
  ...filmRequests,
};
