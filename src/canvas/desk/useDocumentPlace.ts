import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState, type RefObject } from 'react';
import type { Size } from '../../core/pixels/geometry.ts';
import { container } from '../../core/state.ts';
import { useLayout } from '../../ui/theme.ts';
import type { Drawing } from './drawing.ts';
import type { DrawingEngine } from '../../core/drawing/engine.ts';
import type { Viewport } from './viewport.ts';
import {
  besideOrBelow,
  isInPlace,
  placeDocument,
  wayIntoSight,
  type DocumentPlace,
  type PanelInsets,
} from './placeDocument.ts';

/** The engine moves the document itself when its view changes. It has finished after this time without a movement. */
const settleMs = 200;

/**
 * Fits the document into the free space whenever that changes. If the user has moved the document, it only stays in
 * sight. Returns its place, and whether the engine is restarting and can't draw.
 */
export function useDocumentPlace(
  engine: DrawingEngine,
  drawing: Drawing | undefined,
  { width, height }: Size,
  view: RefObject<HTMLElement | null>,
): { readonly place: DocumentPlace; readonly isLost: RefObject<boolean> } {
  const layout = useLayout();
  const [insets, setInsets] = useState<PanelInsets>();
  // Before the effects of the desk, which measure the panels.
  useLayoutEffect(
    () => drawing && container.listen(drawing.toolbox, ({ panelInsets }) => setInsets(panelInsets)),
    [drawing],
  );
  const place = placeDocument(layout, { width, height }, insets);

  const isLost = useRef(false);
  const left = insets && besideOrBelow(layout, { width, height }, insets.left).left;
  useEffect(() => {
    if (left !== undefined) engine.view?.setLeftReserve(left);
  }, [engine, left]);

  const { x, y, width: shownWidth } = place;
  const keepInSight = useEffectEvent((shown: Viewport) => {
    const way = wayIntoSight(shown, { width, height }, place.area);
    if (Math.hypot(way.x, way.y) > 1) engine.tell('view', 'move', { x: 0, y: 0 }, way, 1, 0);
  });
  const { isLandscape } = layout;
  /** The last requested place, and whether the document has reached it. */
  const asked = useRef<{ readonly place: DocumentPlace; readonly isLandscape: boolean; isReached: boolean }>(
    undefined,
  );
  useEffect(() => {
    if (!drawing) return undefined;
    const show = () => engine.tell('view', 'show', { x, y }, shownWidth);
    const isAt = (wanted: DocumentPlace) => {
      const shown = container.read(drawing.viewport);
      return shown !== undefined && isInPlace(shown, { width, height }, wanted);
    };
    // Two fingers that only move the document also change its size a little.
    const isZoomed = (fittingWidth: number) =>
      (container.read(drawing.viewport)?.scale ?? 0) * width > 1.2 * fittingWidth;
    const before = asked.current;
    // A document that the user has moved stays there. When the device is rotated, only one that is zoomed before and after
    // does. If it never reached its last place, such as when several panels open at once, the user can't have moved it.
    const isMoved = before?.isReached === true && !isAt(before.place);
    const isKept =
      isMoved &&
      (before.isLandscape === isLandscape || (isZoomed(before.place.width) && isZoomed(shownWidth)));
    const wanted = { place: { x, y, width: shownWidth }, isLandscape, isReached: isKept };
    asked.current = wanted;
    let settling: ReturnType<typeof setTimeout> | undefined;
    let isSettled = !isKept;
    const settle = () => {
      isSettled = true;
      const shown = container.read(drawing.viewport);
      if (shown) keepInSight(shown);
    };
    const follow = () => {
      wanted.isReached ||= isAt(wanted.place);
      clearTimeout(settling);
      if (!isSettled) settling = setTimeout(settle, settleMs);
    };
    follow();
    const stopFollowing = container.listen(drawing.viewport, follow);
    // The engine learns the view's new size only now, so place the document again.
    const turn = new ResizeObserver(() => {
      show();
      turn.disconnect();
    });
    if (!isKept) {
      show();
      turn.observe(view.current!);
    }
    const stop = engine.onEvent(({ type }) => {
      // After a restart, the engine has the document, but not its place.
      if (type === 'presented' && isLost.current) show();
      isLost.current = type === 'renderInvalidated' || (isLost.current && type !== 'presented');
    });
    return () => {
      clearTimeout(settling);
      turn.disconnect();
      stopFollowing();
      stop();
    };
  }, [engine, drawing, view, width, height, isLandscape, x, y, shownWidth]);
  return { place, isLost };
}
