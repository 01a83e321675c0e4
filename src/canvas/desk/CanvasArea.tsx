import { useEffect, useEffectEvent, useRef, useState, type RefObject } from 'react';
import type { OpenCanvasRequest } from '../../core/host/drawingPage.ts';
import { showOverlayToast } from '../../ui/notices.tsx';
import { PictureView } from '../controls/PictureView.tsx';
import styles from './CanvasArea.module.css';
import type { Drawing } from './drawing.ts';
import type { DrawingEngine } from '../../core/drawing/engine.ts';
import { BrushCursor, moveCursor, restCursor } from './tools/BrushCursor.tsx';
import { useDocumentPlace } from './useDocumentPlace.ts';

interface CanvasAreaProps {
  readonly engine: DrawingEngine;
  readonly request: OpenCanvasRequest;
  readonly drawing: Drawing | undefined;
}

/**
 * Shows the canvas. Until the engine has drawn it, the preview grows from its thumbnail on the last page, and stays below
 * the first strokes.
 */
export function CanvasArea({ engine, request, drawing }: CanvasAreaProps) {
  const view = useRef<HTMLDivElement>(null);
  const cursor = useRef<HTMLDivElement>(null);
  const preview = useRef<HTMLDivElement>(null);
  const [isPresented, setIsPresented] = useState(false);
  const [isGrown, setIsGrown] = useState(!request.sourceRect);
  const isShown = isPresented && isGrown;
  const { documentWidth: width, documentHeight: height, previewBytes, sourceRect } = request;

  // Some engines open a document only once they have a view.
  useEffect(() => {
    const attached = engine.attach(view.current!);
    return () => attached.detach();
  }, [engine]);
  useEffect(() => {
    if (!drawing) return undefined;
    return engine.onEvent(({ type }) => {
      // The browser may show the worker's frame later than the page's next one. Between them, the picture would flash.
      if (type === 'presented') setTimeout(() => setIsPresented(true), 100);
    });
  }, [engine, drawing]);

  const { place, isLost } = useDocumentPlace(engine, drawing, { width, height }, view);

  // WebKit may not show a frame that was drawn before the canvas became visible, so draw it again.
  useEffect(() => {
    if (!isShown) return undefined;
    const timer = setTimeout(() => engine.tell('view', 'renew'), 100);
    return () => clearTimeout(timer);
  }, [engine, isShown]);

  useGrowth(preview, sourceRect, () => setIsGrown(true));

  return (
    <>
      {!isShown && (
        <div
          ref={preview}
          className={styles.place}
          // People begin to draw as soon as they see empty paper.
          data-waiting={(!previewBytes && !drawing) || undefined}
          style={{ left: place.x, top: place.y, width: place.width, aspectRatio: `${width} / ${height}` }}
        >
          {previewBytes && <PictureView picture={previewBytes} />}
        </div>
      )}
      <div
        className={styles.view}
        data-open={drawing && true}
        data-shown={(drawing && isGrown) || undefined}
        onPointerEnter={({ currentTarget, pointerType }) => {
          currentTarget.dataset.pointer = pointerType;
        }}
        onPointerDown={() => {
          setIsGrown(true);
          if (cursor.current) restCursor(cursor.current);
          if (isLost.current) showOverlayToast('画布环境恢复中，请稍后再画');
        }}
        onPointerMove={({ nativeEvent }) => cursor.current && moveCursor(cursor.current, nativeEvent)}
        onPointerUp={({ nativeEvent }) => cursor.current && moveCursor(cursor.current, nativeEvent)}
        onPointerLeave={() => {
          if (cursor.current) cursor.current.hidden = true;
        }}
      >
        <div ref={view} className={styles.canvas} />
        {drawing && <BrushCursor ref={cursor} drawing={drawing} />}
      </div>
    </>
  );
}

/** Animates the preview from `sourceRect` to its place. */
function useGrowth(
  element: RefObject<HTMLElement | null>,
  sourceRect: OpenCanvasRequest['sourceRect'],
  onEnd: () => void,
): void {
  const end = useEffectEvent(onEnd);
  useEffect(() => {
    if (!sourceRect || !element.current) return;
    const { left, top, width: sourceWidth, height: sourceHeight } = sourceRect;
    const box = element.current.getBoundingClientRect();
    const middle = (start: number, length: number) => (start + length / 2) / devicePixelRatio;
    const moveX = middle(left, sourceWidth) - box.left - box.width / 2;
    const moveY = middle(top, sourceHeight) - box.top - box.height / 2;
    const scale = sourceWidth / devicePixelRatio / box.width;
    const isStill = matchMedia('(prefers-reduced-motion: reduce)').matches;
    const growth = element.current.animate(
      { transform: [`translate(${moveX}px, ${moveY}px) scale(${scale})`, 'none'] },
      { duration: isStill ? 0 : 320, easing: 'cubic-bezier(0.2, 0.8, 0.2, 1)' },
    );
    growth.onfinish = () => end();
  }, [element, sourceRect]);
}
