/*
 * Passes the app's viewport calls on to the engine's view. Switches and transforms are sent with
 * `engine.tell`, but the left reserve is set on the view directly and is dropped while there is
 * none.
 */
import * as v from 'valibot';
import type { ViewportCalls } from '../../../src/core/host/engine/viewport.ts';
import type { AppLink } from './appLink.ts';
import { flag, integer, real, takes, type Answers } from './reading.ts';

export function viewportAnswers({ engine }: AppLink): Answers<ViewportCalls> {
  // Lower than any number, so the first switch is accepted.
  let lastSwitch = -Infinity;
  // A missing width keeps the current reserve, and a negative one becomes 0.
  const reserve = (width: number | undefined) => {
    if (width !== undefined) engine.view?.setLeftReserve(Math.max(0, width));
  };
  return {
    setDrawingEnabled: takes(v.object({ enabled: v.boolean(), seq: integer }), ({ enabled, seq }) => {
      // Calls may overtake each other; the one sent last counts.
      if (seq < lastSwitch) return;
      // After 5, a late 4 is dropped, but another 5 still counts.
      lastSwitch = seq;
      engine.tell('view', 'setDrawingEnabled', enabled);
    }),
    setEyedropperSessionActive: takes(v.object({ active: flag }), ({ active }) => {
      // A missing `active` reads as false, so it stops picking too.
      if (!active) engine.tell('view', 'stopPicking');
    }),
    syncAiPanelState: takes(v.object({ canvasLayoutLeftReserveLogical: real }), (argument) =>
      reserve(argument.canvasLayoutLeftReserveLogical),
    ),
    syncVeskViewportTransform: takes(
      v.object({
        scale: v.pipe(real, v.minValue(0.01)),
        offsetX: real,
        offsetY: real,
        rotation: real,
        canvasLayoutLeftReserveLogical: v.optional(real),
      }),
      ({ canvasLayoutLeftReserveLogical, ...view }) => {
        // Taking the reserve out leaves only the transform for `setView`.
        reserve(canvasLayoutLeftReserveLogical);
        engine.tell('view', 'setView', view);
      },
    ),
    syncViewOriginInWindow: () => true,
  };
}
