import { useEffect, useEffectEvent, useState } from 'react';
import { MdAddPhotoAlternate, MdClose } from 'react-icons/md';
import type { BrushPictures } from '../../core/host/drawingPage/brushes.ts';
import { AppCachedImage } from '../../ui/AppImage.tsx';
import type { DialogProps } from '../../ui/dialogs.tsx';
import { LoadingSpinner } from '../../ui/LoadingSpinner.tsx';
import styles from './PictureLibrary.module.css';

/** `clear` means no texture. */
export type PictureChoice = { readonly assetPath: string } | 'clear';

interface PictureLibraryProps extends DialogProps<PictureChoice> {
  readonly kind: 'shape' | 'texture';
  readonly load: () => Promise<BrushPictures>;
  /** Lets the user add a picture. Resolves to whether the brush uses it now. */
  readonly onAdd: () => Promise<boolean>;
}

/** Offers pictures for a brush's head or texture. Closes with the choice. */
export function PictureLibrary({ kind, load, onAdd, close }: PictureLibraryProps) {
  const [pictures, setPictures] = useState<BrushPictures>();
  const [hasFailed, setHasFailed] = useState(false);
  const [attempt, setAttempt] = useState(1);
  const start = useEffectEvent(load);
  useEffect(() => {
    start().then(setPictures, () => setHasFailed(true));
  }, [attempt]);
  const retry = () => {
    setHasFailed(false);
    setAttempt(attempt + 1);
  };
  const add = async () => {
    if (await onAdd()) close();
  };
  return (
    <section className={styles.library}>
      <header>
        <button aria-label="关闭" onClick={() => close()}>
          <MdClose />
        </button>
        <h2>{kind === 'shape' ? '图形库' : '纹理库'}</h2>
        <button className={styles.add} onClick={() => void add()}>
          <MdAddPhotoAlternate />
          添加图片
        </button>
      </header>
      {!pictures && (
        <p className={styles.waiting}>
          {hasFailed ? <button onClick={retry}>图片读取失败，点按重试</button> : <LoadingSpinner size={24} />}
        </p>
      )}
      {pictures && (
        <div className={styles.pictures}>
          {pictures.includeClear && (
            <button aria-pressed={pictures.selectedClear} onClick={() => close('clear')}>
              无纹理
            </button>
          )}
          {pictures.items.map(({ assetPath, thumbPath }, i) => (
            <button
              key={assetPath}
              aria-label={`图片 ${i + 1}`}
              aria-pressed={assetPath === pictures.selectedAssetPath}
              onClick={() => close({ assetPath })}
            >
              <AppCachedImage
                url={thumbPath}
                fit={kind === 'shape' ? 'contain' : 'cover'}
                decodeWidth={208}
                placeholder={null}
                errorBackground={null}
              />
            </button>
          ))}
        </div>
      )}
    </section>
  );
}
