import { goToLocation, openLocation, pageLink, routeLocation } from '../../core/navigation.ts';
import type { Size } from '../../core/pixels/geometry.ts';

export interface WantedCanvas extends Size {
  readonly name: string;
}

interface CreatedCanvas extends Size {
  readonly id: string;
}

/** Creates a canvas for something in particular, such as a role. */
export interface CanvasPurpose {
  /** The canvas's name, unless the user enters another one. */
  readonly name: string;
  /** On failure, tells the user why and resolves to undefined. */
  readonly create: (wanted: WantedCanvas) => Promise<CreatedCanvas | undefined>;
}

/** Lets the user choose a size. With a purpose, closes with the new canvas; otherwise the studio opens it. */
export const customCanvasPage = pageLink<CanvasPurpose, CreatedCanvas>('/publish/custom-canvas');

/** Creates a canvas of a chosen size. With a purpose, the canvas opens on top of the current page. */
export async function openCustomCanvas(purpose?: CanvasPurpose): Promise<void> {
  const canvas = await customCanvasPage.open({}, purpose);
  if (canvas) await pushNewCanvas(canvas);
}

/** Opens a canvas on top of the current page. Resolves when the user has left it. */
export const pushNewCanvas = ({ id, width, height }: CreatedCanvas) =>
  openLocation(
    routeLocation('/new-canvas', {
      'canvas-id': id,
      'document-width': Math.trunc(width),
      'document-height': Math.trunc(height),
    }),
  );

export const openStudio = () => goToLocation('/composition');
