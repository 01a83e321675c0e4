import { useEffect, useState } from 'react';
import { lockLandscape, restoreOrientationAfterLandscapeLock } from '../../core/device.ts';
import { popOrGoHome } from '../../core/navigation.ts';
import { AppPageFrame } from '../../ui/PageFrame.tsx';
import { EmptyView } from '../../ui/PagedList.tsx';
import { usePage } from '../../ui/PageStackView.tsx';
import { DrawingPage, OpeningPage } from '../desk/DrawingPage.tsx';
import { openOwnCanvas, type OwnCanvas } from './session.ts';

/** The app's own drawing page. */
export function CanvasPage({ canvasId }: { readonly canvasId: string }) {
  const page = usePage();
  const [canvas, setCanvas] = useState<OwnCanvas>();
  const [problem, setProblem] = useState<string>();
  const isDrawnOn = problem === undefined;
  useEffect(() => {
    if (!isDrawnOn) return undefined;
    lockLandscape();
    return restoreOrientationAfterLandscapeLock;
  }, [isDrawnOn]);
  useEffect(() => {
    void openOwnCanvas(canvasId, page, setCanvas).then(setProblem);
  }, [canvasId, page]);
  if (problem !== undefined) {
    return (
      <AppPageFrame title="画布打不开">
        <EmptyView message={problem} actionLabel="返回" onAction={popOrGoHome} />
      </AppPageFrame>
    );
  }
  return canvas ? <DrawingPage {...canvas} /> : <OpeningPage />;
}
