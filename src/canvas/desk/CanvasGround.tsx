import { useEffect, useRef, useState } from 'react';
import type { OpenCanvasRequest } from '../../core/drawingPage.ts';
import { container } from '../../core/state.ts';
import { showOverlayToast } from '../../ui/notices.tsx';
import { useLayout } from '../../ui/theme.ts';
import { PictureView } from '../controls/PictureView.tsx';
import { isInPlace, placeDocument, type TakenRoom } from './placeDocument.ts';
import styles from './CanvasGround.module.css';
import type { Drawing } from './drawing.ts';
import type { DrawingEngine } from './engine.ts';
import { leanOf } from './pointers.ts';
import { BrushCursor } from './tools/BrushCursor.tsx';

interface CanvasGroundProps {
  readonly engine: DrawingEngine;
  readonly request: OpenCanvasRequest;
  readonly drawing: Drawing | undefined;
}

/** The canvas; until the engine shows it, the preview that it was opened with, which grows from its place. */
export function CanvasGround({ engine, request, drawing }: CanvasGroundProps) {
  const view = useRef<HTMLDivElement>(null);
  const cursor = useRef<HTMLDivElement>(null);
  const preview = useRef<HTMLDivElement>(null);
  const [isPresented, setIsPresented] = useState(false);
  const [isGrown, setIsGrown] = useState(!request.sourceRect);
  const isShown = isPresented && isGrown;
  const { documentWidth: width, documentHeight: height, previewBytes, sourceRect } = request;
  const layout = useLayout();
  const [taken, setTaken] = useState<TakenRoom>();
  useEffect(() => drawing && container.listen(drawing.hands, (hands) => setTaken(hands.taken)), [drawing]);
  const place = placeDocument(layout, { width, height }, taken);

  // Some engines open a document only once they have a view.
  useEffect(() => {
    const attached = engine.attach(view.current!);
    return () => attached.detach();
  }, [engine]);
  useEffect(() => {
    if (!drawing) return undefined;
    return engine.onEvent(({ type }) => {
      if (type === 'presented') setIsPresented(true);
    });
  }, [engine, drawing]);

  /** The engine is being started again, and draws nothing. */
  const isLost = useRef(false);
  const left = taken?.left;
  useEffect(() => {
    if (left !== undefined) engine.view?.setLeftReserve(left);
  }, [engine, left]);

  const { x, y, width: shownWidth } = place;
  const { isLandscape } = layout;
  /** Where the document was last asked to lie, and whether it has been there. */
  const asked = useRef<{ readonly place: typeof place; readonly isLandscape: boolean; isReached: boolean }>(
    undefined,
  );
  useEffect(() => {
    if (!drawing) return undefined;
    const show = () => engine.tell('view', 'show', { x, y }, shownWidth);
    const isAt = (wanted: typeof place) => {
      const shown = container.read(drawing.viewport);
      return shown !== undefined && isInPlace(shown, { width, height }, wanted);
    };
    const before = asked.current;
    // Who has moved the document keeps it so, unless the device was turned. One that is still on its way, as when
    // several panels come at once, nobody has moved.
    const isKept = before?.isLandscape === isLandscape && before.isReached && !isAt(before.place);
    const wanted = { place: { x, y, width: shownWidth }, isLandscape, isReached: isKept };
    asked.current = wanted;
    const follow = () => {
      wanted.isReached ||= isAt(wanted.place);
    };
    follow();
    const stopFollowing = container.listen(drawing.viewport, follow);
    // The engine only hears of the new size now.
    const turn = new ResizeObserver(() => {
      show();
      turn.disconnect();
    });
    if (!isKept) {
      show();
      turn.observe(view.current!);
    }
    const stop = engine.onEvent(({ type }) => {
      // An engine that was started again has the document, but not its place.
      if (type === 'presented' && isLost.current) show();
      isLost.current = type === 'renderInvalidated' || (isLost.current && type !== 'presented');
    });
    return () => {
      turn.disconnect();
      stopFollowing();
      stop();
    };
  }, [engine, drawing, width, height, isLandscape, x, y, shownWidth]);

  // WebKit may keep the frame that came before the canvas was to be seen, and not show it until the next one.
  useEffect(() => {
    if (!isShown) return undefined;
    const timer = setTimeout(() => engine.tell('view', 'renew'), 100);
    return () => clearTimeout(timer);
  }, [engine, isShown]);

  useEffect(() => {
    if (!sourceRect || !preview.current) return;
    const { left, top, width: sourceWidth, height: sourceHeight } = sourceRect;
    const box = preview.current.getBoundingClientRect();
    const middle = (start: number, length: number) => (start + length / 2) / devicePixelRatio;
    const moveX = middle(left, sourceWidth) - box.left - box.width / 2;
    const moveY = middle(top, sourceHeight) - box.top - box.height / 2;
    const scale = sourceWidth / devicePixelRatio / box.width;
    const isStill = matchMedia('(prefers-reduced-motion: reduce)').matches;
    const growth = preview.current.animate(
      { transform: [`translate(${moveX}px, ${moveY}px) scale(${scale})`, 'none'] },
      { duration: isStill ? 0 : 320, easing: 'cubic-bezier(0.2, 0.8, 0.2, 1)' },
    );
    growth.onfinish = () => setIsGrown(true);
  }, [sourceRect]);

  return (
    <>
      <div
        className={styles.view}
        data-shown={isShown || undefined}
        onPointerDown={() => {
          if (isLost.current) showOverlayToast('画布环境恢复中，请稍后再画');
        }}
        onPointerMove={({ nativeEvent }) => cursor.current && moveCursor(cursor.current, nativeEvent)}
        onPointerLeave={() => {
          if (cursor.current) cursor.current.hidden = true;
        }}
      >
        <div ref={view} className={styles.canvas} />
        {drawing && <BrushCursor ref={cursor} drawing={drawing} />}
      </div>
      {!isShown && (
        <div
          ref={preview}
          className={styles.place}
          style={{ left: x, top: y, width: shownWidth, aspectRatio: `${width} / ${height}` }}
        >
          {previewBytes && <PictureView picture={previewBytes} />}
        </div>
      )}
    </>
  );
}

function moveCursor(cursor: HTMLElement, event: PointerEvent): void {
  const { pointerType, clientX, clientY, movementX, movementY, twist, buttons } = event;
  cursor.hidden = pointerType === 'touch';
  cursor.toggleAttribute('data-pressed', buttons !== 0);
  const { style } = cursor;
  style.translate = `${clientX}px ${clientY}px`;
  const azimuth = pointerType === 'pen' ? leanOf(event).azimuth : 0;
  style.setProperty('--azimuth', `${azimuth}rad`);
  style.setProperty('--barrel', twist ? `${twist}deg` : `${azimuth}rad`);
  // A hand that rests trembles.
  if (Math.hypot(movementX, movementY) < 2) return;
  style.setProperty('--direction', `${Math.atan2(movementY, movementX)}rad`);
}
