import { aiRequests } from '../ai/pageRequests.ts';
import { brushRequests } from '../brush/store/pageRequests.ts';
import { exportRequests } from '../canvas/documents/exportImage.ts';
import { pictureRequests } from '../canvas/documents/insertedPictures.ts';
import { playbackRequests } from '../canvas/documents/playback/archive.ts';
import { filmRequests } from '../canvas/documents/playback/film.ts';
import { projectRequests } from '../canvas/documents/projectFile.ts';
import type { PageAnswers } from '../core/drawingPage.ts';

const notAvailable = async () => ({ ok: false, error: '该功能即将上线，敬请期待' });

/** What pages can ask for and the app doesn't have yet: whoever builds it takes it out, and adds its answer below. */
const comingRequests = Object.fromEntries(
  `prepareBrushObserve brushCatalogAction openBrushPropertyEditor patchBrushPropertyEditor
   prepareBrushPropertyLiveSync finishBrushPropertyEditor cancelBrushPropertyEditor listBrushLibrary
   applyBrushLibrarySelection pickBrushLibraryImage`
    .split(/\s+/)
    .map((method) => [method, notAvailable]),
);

/** What the host's drawing page asks for, answered by those who own the matter. */
export const pageAnswers: PageAnswers = {
  ...comingRequests,
  ...aiRequests,
  ...brushRequests,
  ...pictureRequests,
  ...exportRequests,
  ...projectRequests,
  ...playbackRequests,
  ...filmRequests,
};
