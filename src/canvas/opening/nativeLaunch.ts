import { drawingPage, type OpenCanvasAnswer, type PhysicalRect } from '../../core/host/drawingPage.ts';
import { pages } from '../../core/navigation.ts';
import type { Size } from '../../core/pixels/geometry.ts';
import { showOverlayToast } from '../../ui/notices.tsx';
import { openCanvasOn, type OpenProblem } from './openCanvas.ts';

/**
 * Has the host's drawing page open a canvas, and answers when the person has left it, or has been told why it can't be
 * opened. The page grows out of the element that shows the canvas.
 */
export async function openNativeCanvas(
  canvasId: string,
  size: Size,
  thumbnail?: Element | null,
): Promise<OpenCanvasAnswer | OpenProblem> {
  const page = pages.top;
  const sourceRect = thumbnail ? physicalRectOf(thumbnail) : undefined;
  const answer = await openCanvasOn(
    {
      place: 'host',
      async open(request, bridge) {
        // Who has gone on to something else meanwhile would find it waiting below the canvas.
        if (page?.isCovered) return { saved: false };
        const unbind = bridge.bindNewCanvasNativeChannel();
        try {
          const asked = { ...request, ...(sourceRect && { sourceRect }) };
          return await drawingPage.call('openNativeNewCanvas', asked, { timeout: Infinity });
        } finally {
          unbind();
        }
      },
      close: () => drawingPage.call('closeNativeNewCanvas'),
    },
    canvasId,
    size,
  );
  if ('problem' in answer) showOverlayToast(answer.problem);
  return answer;
}

function physicalRectOf(element: Element): PhysicalRect | undefined {
  const box = element.getBoundingClientRect();
  const [left, top, width, height] = [box.left, box.top, box.width, box.height].map((length) =>
    Math.round(length * devicePixelRatio),
  ) as [number, number, number, number];
  return width > 0 && height > 0 ? { left, top, width, height } : undefined;
}
