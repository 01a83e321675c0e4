import { MdAdd, MdClose } from 'react-icons/md';
import { AppCachedImage } from '../ui/AppImage.tsx';
import { tellStillPictures } from './animations.ts';
import { openImageViewer } from './imageViewer.ts';
import styles from './ImageGridPicker.module.css';
import { pickImages, readableImages } from './pickMedia.ts';

interface ImageGridPickerProps {
  /** Paths of files on the device. */
  readonly images: readonly string[];
  readonly maxCount: number;
  readonly onChange: (images: readonly string[]) => void;
}

/** Adds and removes a form's pictures. */
export function ImageGridPicker({ images, maxCount, onChange }: ImageGridPickerProps) {
  const add = async () => {
    const picked = await readableImages(await pickImages(maxCount - images.length));
    if (picked.length === 0) return;
    onChange([...new Set([...images, ...picked])].slice(0, maxCount));
    void tellStillPictures(picked);
  };
  return (
    <div className={styles.grid}>
      <p className={styles.title}>
        添加图片
        <small>{`${images.length}/${maxCount}`}</small>
      </p>
      {images.map((path, index) => (
        <div key={path} className={styles.tile}>
          <button
            type="button"
            aria-label={`预览第${index + 1}张附件图片`}
            onClick={() => openImageViewer(images, index, { showDownload: false })}
          >
            <AppCachedImage url={path} />
          </button>
          <button
            type="button"
            className={styles.remove}
            aria-label={`删除第${index + 1}张附件图片`}
            onClick={() => onChange(images.filter((image) => image !== path))}
          >
            <MdClose />
          </button>
        </div>
      ))}
      {images.length < maxCount && (
        <button type="button" className={styles.add} aria-label="添加附件图片" onClick={() => void add()}>
          <MdAdd />
        </button>
      )}
    </div>
  );
}
