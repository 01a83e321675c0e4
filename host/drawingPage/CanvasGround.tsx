import { useEffect, useRef, useState } from 'react';
import type { OpenCanvasRequest } from '../../src/core/drawingPage.ts';
import { useLayout, type Layout, type ScreenSize } from '../../src/ui/theme.ts';
import { BrushCursor } from './BrushCursor.tsx';
import styles from './CanvasGround.module.css';
import type { Drawing } from './drawing.ts';

interface CanvasGroundProps {
  readonly request: OpenCanvasRequest;
  readonly drawing: Drawing | undefined;
}

/** The canvas; until the engine shows it, the preview that it was opened with, which grows from its place. */
export function CanvasGround({ request, drawing }: CanvasGroundProps) {
  const view = useRef<HTMLDivElement>(null);
  const cursor = useRef<HTMLDivElement>(null);
  const preview = useRef<HTMLDivElement>(null);
  const [isPresented, setIsPresented] = useState(false);
  const [isGrown, setIsGrown] = useState(!request.sourceRect);
  const isShown = isPresented && isGrown;
  const [url] = useState(
    () =>
      request.previewBytes && URL.createObjectURL(new Blob([request.previewBytes], { type: 'image/png' })),
  );
  const { documentWidth: width, documentHeight: height, sourceRect } = request;
  const place = placeDocument(useLayout(), { width, height });

  useEffect(() => {
    if (!drawing) return undefined;
    const { engine } = drawing;
    const attached = engine.attach(view.current!);
    const stop = engine.onEvent(({ type }) => {
      if (type === 'presented') setIsPresented(true);
    });
    return () => {
      stop();
      attached.detach();
    };
  }, [drawing]);

  const { x, y, width: shownWidth } = place;
  useEffect(() => {
    if (!drawing) return undefined;
    const { engine } = drawing;
    const show = () => engine.tell('view', 'show', { x, y }, shownWidth);
    show();
    // When the device is turned, the engine only hears of it now.
    const turn = new ResizeObserver(() => {
      show();
      turn.disconnect();
    });
    turn.observe(view.current!);
    let isLost = false;
    const stop = engine.onEvent(({ type }) => {
      // An engine that was started again has the document, but not its place.
      if (type === 'presented' && isLost) show();
      isLost = type === 'renderInvalidated' || (isLost && type !== 'presented');
    });
    return () => {
      turn.disconnect();
      stop();
    };
  }, [drawing, x, y, shownWidth]);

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

  // The preview is let go of once the canvas shows, or when the page closes before that.
  useEffect(() => {
    if (!url || isShown) return undefined;
    return () => URL.revokeObjectURL(url);
  }, [isShown, url]);

  return (
    <>
      <div
        className={styles.view}
        data-shown={isShown || undefined}
        onPointerMove={({ pointerType, clientX, clientY }) => {
          if (!cursor.current) return;
          cursor.current.hidden = pointerType === 'touch';
          cursor.current.style.translate = `${clientX}px ${clientY}px`;
        }}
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
          {url && <img src={url} alt="" />}
        </div>
      )}
    </>
  );
}

/** Where the whole document lies, clear of the tools: its middle and its width in logical pixels. */
export function placeDocument(
  { width, height, isExpanded }: Layout,
  document: ScreenSize,
): { readonly x: number; readonly y: number; readonly width: number } {
  const margins = {
    top: isExpanded ? 84 : 64,
    right: isExpanded ? 64 : 10,
    bottom: isExpanded ? 20 : 16,
    left: 64,
  };
  const room = {
    width: Math.max(80, width - margins.left - margins.right),
    height: Math.max(80, height - margins.top - margins.bottom),
  };
  // Small documents aren't blown up until their pixels show.
  const scale = Math.min(room.width / document.width, room.height / document.height, 2 / devicePixelRatio);
  // On a phone held upright, sheets cover what lies low.
  const high = !isExpanded && height > width ? 0.4 : 0.5;
  return {
    x: margins.left + room.width / 2,
    y: margins.top + Math.max(room.height * high, (document.height * scale) / 2),
    width: document.width * scale,
  };
}
