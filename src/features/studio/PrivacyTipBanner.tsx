import { useEffect, useEffectEvent, useRef, useState } from 'react';
import styles from './PrivacyTipBanner.module.css';

/** Safari deletes a site's data after seven days without a visit, unless the site is on the home screen. */
const deletesOldData =
  navigator.vendor.startsWith('Apple') && !matchMedia('(display-mode: standalone)').matches;

const tips = [
  '未经允许，平台不会将您的作品用于AI改进',
  '作品仅存储在本地，如需备份请导出保存',
  ...(deletesOldData
    ? ['Safari 会清除七天未打开的网站的作品，请把 Zenvo 添加到主屏幕，从那里打开后再创作']
    : []),
];

/** Shows tips about the works on this device in turn. */
export function PrivacyTipBanner() {
  const [current, setCurrent] = useState(0);
  return (
    <aside className={styles.banner} aria-label="作品隐私">
      <div className={styles.pages} style={{ translate: `0 ${(-100 * current) / tips.length}%` }}>
        {tips.map((tip, index) => (
          <MarqueeTipLine
            key={tip}
            text={tip}
            isActive={index === current}
            onFinished={() => setCurrent((current + 1) % tips.length)}
          />
        ))}
      </div>
    </aside>
  );
}

/** For tips that needn't scroll. */
const readingMs = 3000;
const pauseBeforeMs = 800;
const pauseAfterMs = 400;
const pixelsPerMs = 0.036;

interface MarqueeTipLineProps {
  readonly text: string;
  readonly isActive: boolean;
  readonly onFinished: () => void;
}

/** A line that scrolls sideways if it is too long. */
function MarqueeTipLine({ text, isActive, onFinished }: MarqueeTipLineProps) {
  const line = useRef<HTMLParagraphElement>(null);
  const finish = useEffectEvent(onFinished);
  useEffect(() => {
    const element = line.current;
    if (!isActive || !element) return undefined;
    const overflow = element.scrollWidth - element.clientWidth;
    const animation = element.firstElementChild!.animate(
      { translate: ['0', `${-overflow}px`] },
      overflow > 0
        ? { delay: pauseBeforeMs, duration: overflow / pixelsPerMs, endDelay: pauseAfterMs, fill: 'forwards' }
        : { duration: readingMs },
    );
    animation.onfinish = () => finish();
    return () => animation.cancel();
  }, [isActive]);
  return (
    <p ref={line} className={styles.line}>
      <span>{text}</span>
    </p>
  );
}
