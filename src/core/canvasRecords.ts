import { StorageBox } from './storage.ts';

/** What is stored of each canvas besides its pictures: its layers, and what its AI panel is set to. */
export const layerBox = new StorageBox('layerBox');

/** All keys of a canvas begin with `keyOf(canvasId)`. */
export const keyOf = (canvasId: string, name = '') => `canvas_${canvasId}_${name}`;

/** Of canvases and layers. Names come out of strangers' files, too: one of megabytes would hold up all that shows it. */
export const longestName = 200;
