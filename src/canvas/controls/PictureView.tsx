import { useEffect, useRef } from 'react';

interface PictureViewProps {
  readonly picture: Uint8Array<ArrayBuffer>;
}

/** For a picture that is shown only briefly: browsers keep the pixels of an `img` element long after it is removed. */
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
