import { drawingPage, type OpenCanvasAnswer, type PhysicalRect } from '../../core/host/drawingPage.ts';
import { pages } from '../../core/navigation.ts';
import type { Size } from '../../core/pixels/geometry.ts';
import { showOverlayToast } from '../../ui/notices.tsx';
import { openCanvasOn, type OpenProblem } from './openCanvas.ts';

/**
 * Opens a canvas on the host's drawing page, which grows out of `thumbnail`. Resolves when the user has left the
 * canvas. If it can't be opened, a toast says why.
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
      pageKind: 'host',
      async open(request, bridge) {
        // The user has already moved on to another page.
        if (page?.isCovered) return { saved: false };
        const unbind = bridge.answerHostPage();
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
