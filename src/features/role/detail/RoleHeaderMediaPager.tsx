import type { UIEventHandler } from 'react';
import { MdPlayArrow } from 'react-icons/md';
import type { MediaAsset } from '../../../community/roles/roles.ts';
import { placeAmong } from '../../../core/format.ts';
import { AppCachedImage } from '../../../ui/AppImage.tsx';
import { useLayout, type Layout } from '../../../ui/theme.ts';
import styles from './RoleHeaderMediaPager.module.css';

interface RoleHeaderMediaPagerProps {
  readonly media: readonly MediaAsset[];
  readonly onTap: (index: number) => void;
  readonly onScroll: UIEventHandler;
}

/** The media of a role, as a pager behind the header. */
export function RoleHeaderMediaPager({ media, onTap, onScroll }: RoleHeaderMediaPagerProps) {
  const layout = useLayout();
  return (
    <div className={styles.pager}>
      <div className={styles.track} onScroll={onScroll}>
        {media.map((item, index) => {
          const picture = item.type === 'video' ? item.cover : item.source;
          const fit = fitOf(item, layout);
          return (
            <button
              key={index}
              aria-label={`${item.type === 'video' ? '播放视频' : '查看大图'}${placeAmong(media, item)}`}
              onClick={() => onTap(index)}
            >
              {picture !== '' && (
                <>
                  <span className={styles.blurred}>
                    <AppCachedImage
                      url={picture}
                      decodeWidth={240}
                      placeholder={null}
                      errorBackground={null}
                    />
                  </span>
                  <span className={styles.picture}>
                    <AppCachedImage
                      url={picture}
                      decodeWidth={1440}
                      fit={fit}
                      alignment={fit === 'cover' ? '50% 30%' : 'top'}
                      placeholder={null}
                    />
                  </span>
                </>
              )}
              {item.type === 'video' && <MdPlayArrow className={styles.play} />}
            </button>
          );
        })}
      </div>
    </div>
  );
}

/** On phones pictures fill the screen, unless that would crop too much. */
function fitOf({ width, height }: MediaAsset, { isExpanded }: Layout): 'cover' | 'contain' {
  if (isExpanded) return 'contain';
  const aspect = width > 0 && height > 0 ? height / width : 1.3;
  return aspect > 1.85 || aspect < 0.9 ? 'contain' : 'cover';
}
