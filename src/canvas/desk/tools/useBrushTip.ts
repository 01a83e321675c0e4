import { useEffect, useState } from 'react';
import type { BrushPayload } from '../../../core/host/drawingPage/brushes.ts';
import type { Drawing } from '../drawing.ts';

/** The path of the tip's picture, once it is ready. */
export function useBrushTip({ app }: Drawing, properties: BrushPayload['properties']): string | undefined {
  const { brushId, image, imagePath, imgAngle } = properties;
  // Editing a brush can change its tip.
  const look = JSON.stringify([brushId, image, imagePath, imgAngle]);
  const [tip, setTip] = useState<{ readonly look: string; readonly path: string }>();
  useEffect(() => {
    let isCurrent = true;
    const show = async () => {
      const answer = await app.ask('resolveSidebarBrushHeadPreview', { properties: { brushId } });
      if (answer.ok && isCurrent) setTip({ look, path: answer.headPath });
    };
    // People can draw without it.
    show().catch(() => undefined);
    return () => {
      isCurrent = false;
    };
  }, [app, brushId, look]);
  return tip?.look === look ? tip.path : undefined;
}
