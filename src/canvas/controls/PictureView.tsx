import { useEffect, useRef } from 'react';

interface PictureViewProps {
  readonly picture: Uint8Array<ArrayBuffer>;
}

/**
 * A picture that is shown for a moment. Of an image element, the browser would keep the pixels long after the element
 * has gone.
 */
export function PictureView({ picture }: PictureViewProps) {
  const canvas = useRef<HTMLCanvasElement>(null);
  useEffect(() => {
    let isCurrent = true;
    createImageBitmap(new Blob([picture])).then(
      (bitmap) => {
        if (!isCurrent || !canvas.current) {
          bitmap.close();
          return;
        }
        const { width, height } = bitmap;
        Object.assign(canvas.current, { width, height });
        canvas.current.getContext('bitmaprenderer')!.transferFromImageBitmap(bitmap);
      },
      () => undefined,
    );
    return () => {
      isCurrent = false;
    };
  }, [picture]);
  return <canvas ref={canvas} />;
}
