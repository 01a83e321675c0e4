import { connectExternalApply } from '../ai/externalApply.ts';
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

// Only canvases have pictures for the editor of a role.
connectExternalApply(async () => (await import('../features/role/create/roleCanvas.ts')).fromCanvas);

/** What the host's drawing page asks for, answered by those who own the matter. */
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
