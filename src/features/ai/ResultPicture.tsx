import { useEffect, useRef, useState } from 'react';
import { MdOutlineHourglassEmpty } from 'react-icons/md';
import { generationProvider } from '../../ai/generation.ts';
import type { AiHistoryItem } from '../../ai/history.ts';
import type { Drawing } from '../../canvas/desk/drawing.ts';
import { useDrawing } from '../../canvas/desk/tool.ts';
import { PictureView } from '../../canvas/controls/PictureView.tsx';
import { clamp, fitWithin } from '../../core/pixels/geometry.ts';
import { AppCachedImage } from '../../ui/AppImage.tsx';
import { useSelected, useValue } from '../../ui/hooks.ts';
import { LoadingSpinner } from '../../ui/LoadingSpinner.tsx';
import styles from './ResultPicture.module.css';

interface ResultPictureProps {
  /** If undefined, only the drawing is shown. */
  readonly item: AiHistoryItem | undefined;
  readonly isBusy: boolean;
  /** The approximate size on the screen, in pixels. */
  readonly size: number;
}

/** Shows a generated picture, on top of the drawing if it is partly transparent. */
export function ResultPicture({ item, isBusy, size }: ResultPictureProps) {
  const drawing = useDrawing();
  const showsCanvas = !item || item.liesOverDrawing;
  // Also loaded during a run, since the result may need it.
  const canvas = useCanvasPicture(drawing, size, showsCanvas || isBusy);
  const progress = useSelected(generationProvider(drawing.document.canvasId), (state) => state.progress);
  const last = usePreviousItem(item);
  return (
    <div className={styles.picture}>
      {showsCanvas && canvas !== undefined && <PictureView picture={canvas} />}
      {[last, item].map(
        (one) =>
          one && (
            <AppCachedImage
              key={one.imagePath}
              url={one.imagePath}
              fit="contain"
              decodeWidth={undefined}
              placeholder={null}
              label={one === item ? 'AI 生成的图片' : ''}
            />
          ),
      )}
      {isBusy && <Veil size={clamp(0.2 * size, 48, 96)} progress={progress} />}
    </div>
  );
}

/** After this time, the spinner becomes an hourglass. */
const spinnerMs = 8000;

function Veil({ size, progress }: { readonly size: number; readonly progress: number }) {
  const [isStillWaiting, setIsStillWaiting] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setIsStillWaiting(true), spinnerMs);
    return () => clearTimeout(timer);
  }, []);
  return (
    <div
      className={styles.veil}
      role="status"
      aria-label={isStillWaiting ? 'AI 生成中，仍在等待结果' : 'AI 生成中'}
    >
      {isStillWaiting ? (
        <MdOutlineHourglassEmpty size={0.8 * size} />
      ) : (
        <LoadingSpinner size={size} color="var(--accent-light)" label="" />
      )}
      {progress > 0 && progress < 1 && <span>{Math.round(progress * 100)}%</span>}
    </div>
  );
}

/** Enough to load a picture from the device. */
const loadingMs = 800;

/**
 * Returns the previous picture until the new one is loaded. Otherwise the panel would flash white after each stroke.
 */
function usePreviousItem(item: AiHistoryItem | undefined): AiHistoryItem | undefined {
  const [shown, setShown] = useState(item);
  useEffect(() => {
    const timer = setTimeout(() => setShown(item), loadingMs);
    return () => clearTimeout(timer);
  }, [item]);
  // Below a transparent picture, people must see the drawing.
  const isOver = !item?.liesOverDrawing || shown?.liesOverDrawing;
  return item && isOver && shown?.imagePath !== item.imagePath ? shown : undefined;
}

/** Waits for a pause, so that the engine is free for drawing. */
const pauseMs = 700;

/** A small, current picture of the drawing. */
export function useCanvasPicture(
  drawing: Drawing,
  size: number,
  isNeeded = true,
): Uint8Array<ArrayBuffer> | undefined {
  const { engine, document, layers } = drawing;
  const { versions, layers: looks, background } = useValue(layers);
  const [picture, setPicture] = useState<Uint8Array<ArrayBuffer>>();
  const isFirst = picture === undefined;
  const isMounted = useRef(true);
  useEffect(() => {
    isMounted.current = true;
    return () => void (isMounted.current = false);
  }, []);
  useEffect(() => {
    if (!isNeeded) return undefined;
    const take = async () => {
      const { width, height } = fitWithin(document, size * devicePixelRatio);
      const png = await engine.tools.document.workImage(width, height);
      // The engine answers in order, so this is always newer than the picture on the screen.
      if (isMounted.current) setPicture(png);
    };
    const timer = setTimeout(() => void take().catch(() => undefined), isFirst ? 0 : pauseMs);
    return () => clearTimeout(timer);
  }, [engine, document, versions, looks, background, size, isNeeded, isFirst]);
  return picture;
}
