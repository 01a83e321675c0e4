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
  /** Without one, the drawing is shown as it is. */
  readonly item: AiHistoryItem | undefined;
  readonly isBusy: boolean;
  /** About how large it is shown, in pixels. */
  readonly size: number;
}

/** What an AI has made, upon the drawing where it belongs there. */
export function ResultPicture({ item, isBusy, size }: ResultPictureProps) {
  const drawing = useDrawing();
  const showsCanvas = !item || item.liesOverDrawing;
  // What is being made may lie over it: then it is there in time.
  const canvas = useCanvasPicture(drawing, size, showsCanvas || isBusy);
  const progress = useSelected(generationProvider(drawing.document.canvasId), (state) => state.progress);
  const last = useLastItem(item);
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

/** In milliseconds: from then on nothing turns any more. It takes as long as it takes. */
const patience = 8000;

function Veil({ size, progress }: { readonly size: number; readonly progress: number }) {
  const [isStillWaiting, setIsStillWaiting] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setIsStillWaiting(true), patience);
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

/** In milliseconds: a picture of the device is there by then. */
const changeTime = 800;

/** The picture before this one, until this one is there: else it would flash white after each stroke. */
function useLastItem(item: AiHistoryItem | undefined): AiHistoryItem | undefined {
  const [shown, setShown] = useState(item);
  useEffect(() => {
    const timer = setTimeout(() => setShown(item), changeTime);
    return () => clearTimeout(timer);
  }, [item]);
  return item && shown?.imagePath !== item.imagePath ? shown : undefined;
}

/** In milliseconds: who goes on drawing needs the engine more. */
const calm = 700;

/** A small picture of the drawing as it is. */
export function useCanvasPicture(
  drawing: Drawing,
  size: number,
  isNeeded = true,
): Uint8Array<ArrayBuffer> | undefined {
  const { engine, document, layers } = drawing;
  const { versions, layers: looks, background } = useValue(layers);
  const [picture, setPicture] = useState<Uint8Array<ArrayBuffer>>();
  const isFirst = picture === undefined;
  const isThere = useRef(true);
  useEffect(() => {
    isThere.current = true;
    return () => void (isThere.current = false);
  }, []);
  useEffect(() => {
    if (!isNeeded) return undefined;
    const take = async () => {
      const { width, height } = fitWithin(document, size * devicePixelRatio);
      const png = await engine.tools.document.workImage(width, height);
      // The engine answers in order, so this is newer than what is shown, also when more has changed since.
      if (isThere.current) setPicture(png);
    };
    const timer = setTimeout(() => void take().catch(() => undefined), isFirst ? 0 : calm);
    return () => clearTimeout(timer);
  }, [engine, document, versions, looks, background, size, isNeeded, isFirst]);
  return picture;
}
