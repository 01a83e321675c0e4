import { useEffect, useState } from 'react';
import type { Engine } from '../engine/index.ts';

interface ShownAt {
  /** Logical pixels for each pixel of the document. */
  readonly scale: number;
  /** Pixels of the device for each pixel of the document. */
  readonly zoom: number;
  /** In degrees, clockwise. */
  readonly angle: number;
}

/** How the person sees the document right now. */
export function useViewport(engine: Engine): ShownAt | undefined {
  const [shown, setShown] = useState<ShownAt>();
  useEffect(
    () =>
      engine.onEvent(({ type, data }) => {
        if (type !== 'viewportMatrixChanged') return;
        const [a = 1, b = 0] = data.matrix;
        const zoom = Math.hypot(a, b);
        setShown({ zoom, scale: zoom / data.pixelScale, angle: (Math.atan2(b, a) * 180) / Math.PI });
      }),
    [engine],
  );
  return shown;
}
