import { StorageBox } from './storage.ts';

/** The layers of each canvas, and the settings of its AI panel. */
export const layerBox = new StorageBox('layerBox');

/** All keys of a canvas start with `keyOf(canvasId)`. */
export const keyOf = (canvasId: string, name = '') => `canvas_${canvasId}_${name}`;

/** For canvases and layers. Imported files can contain huge names, which would slow down every list. */
export const maxNameLength = 200;
