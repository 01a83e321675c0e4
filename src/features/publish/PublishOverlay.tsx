import { MdArrowForward, MdClose, MdTune } from 'react-icons/md';
import headPicture from '../../assets/publish-head.svg';
import { CanvasSizePresets, type CanvasSizePreset } from '../../canvas/newCanvas/CanvasSizePresets.tsx';
import { createCanvasInMode } from '../../canvas/newCanvas/createCanvas.ts';
import { openCustomCanvas } from '../../canvas/newCanvas/pageLinks.ts';
import { openLocation } from '../../core/navigation.ts';
import { showFailure } from '../../ui/notices.tsx';
import { usePage } from '../../ui/PageStackView.tsx';
import { AcademySection } from './academy.tsx';
import styles from './PublishOverlay.module.css';

/** The sheet of the middle tab: start a new canvas, or publish existing work. */
export function PublishOverlay() {
  const page = usePage();
  const create = async ({ width, height }: CanvasSizePreset) => {
    try {
      // Opening the studio closes this sheet. Without a chosen mode, the sheet stays.
      await createCanvasInMode({ width, height, source: 'publish_pop' }, { switchToStudio: true });
    } catch (error) {
      showFailure('创建画布失败', error);
    }
  };
  const goOn = (open: () => Promise<unknown>) => {
    page.close();
    void open();
  };
  return (
    <div className={styles.overlay}>
      <section className={styles.card}>
        <header>
          <h2>
            今天想画点什么？
            <small>选一张画布，马上开始</small>
          </h2>
          <img src={headPicture} alt="" />
        </header>
        <AcademySection />
        <div className={styles.sizes}>
          <div>
            <CanvasSizePresets onChoose={(size) => void create(size)} />
          </div>
          <button className={styles.custom} onClick={() => goOn(openCustomCanvas)}>
            <MdTune />
            自定义
          </button>
        </div>
      </section>
      <button className={styles.publish} onClick={() => goOn(() => openLocation('/publish/library-select'))}>
        发布作品
        <MdArrowForward />
      </button>
      <button className={styles.close} aria-label="关闭发布面板" onClick={() => page.close()}>
        <MdClose />
      </button>
    </div>
  );
}
