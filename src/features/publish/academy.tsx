import { useEffect, useEffectEvent, useState } from 'react';
import { MdClose, MdPlayArrow } from 'react-icons/md';
import * as v from 'valibot';
import academyTitle from '../../assets/academy.svg';
import { device } from '../../core/host/device.ts';
import { isHttpUrl } from '../../core/links.ts';
import { AppLogger } from '../../core/log.ts';
import { asyncProvider, container } from '../../core/state.ts';
import { prefetchToDisk } from '../../data/pictures.ts';
import { BaseRepository, dataOf } from '../../data/repository.ts';
import { flag, integer, listOf, text } from '../../data/schema.ts';
import { loadVideo } from '../../media/shortVideos.ts';
import { AppVideoPlayer } from '../../media/VideoPlayer.tsx';
import { AppCachedImage } from '../../ui/AppImage.tsx';
import { showDialog } from '../../ui/dialogs.tsx';
import { useBackOnline, useValue } from '../../ui/hooks.ts';
import { PressScaleWrapper } from '../../ui/PressScaleWrapper.tsx';
import { usePage } from '../../ui/PageStackView.tsx';
import styles from './academy.module.css';

const tutorialSchema = v.object({
  id: integer,
  name: text,
  minVersion: text,
  maxVersion: text,
  coverUrl: text,
  videoUrl: text,
});

type NewbieTutorial = Readonly<v.InferOutput<typeof tutorialSchema>>;

const pageSchema = v.object({ found: flag, items: listOf(tutorialSchema) });

class TutorialCalls extends BaseRepository {
  fetchTutorials(version: string) {
    const parse = (data: unknown) => v.parse(pageSchema, data);
    return this.get('/api/v1/community/newbie-tutorials', parse, { version });
  }
}

const repository = new TutorialCalls();
const tag = '[Zenvo学院][NewbieTutorialsController]';

/** Video tutorials for beginners that match this version of the app. */
const newbieTutorialsControllerProvider = asyncProvider('newbieTutorialsControllerProvider', async () => {
  const { version } = await device.call('getPackageInfo');
  const result = await repository.fetchTutorials(version);
  if (!result.success) {
    AppLogger.warning(`${tag}._fetch 请求失败，错误码=${result.code ?? '无'}，原因=${result.message}`);
  }
  const { found, items } = dataOf(result);
  const usable = items.filter((item) => isHttpUrl(item.coverUrl) && isHttpUrl(item.videoUrl));
  if (usable.length < items.length) {
    AppLogger.warning(`${tag}._fetch 已过滤无效封面/视频条目，原始=${items.length}，有效=${usable.length}`);
  }
  if (!found) return [];
  void prefetchMedia(usable);
  return usable;
});

/** Lets them start without a delay. One at a time, to leave bandwidth for the rest. */
async function prefetchMedia(tutorials: readonly NewbieTutorial[]): Promise<void> {
  for (const { id, coverUrl, videoUrl } of tutorials) {
    await prefetchToDisk(coverUrl, undefined, `Zenvo学院封面_${id}`);
    await loadVideo({ source: videoUrl }).catch((error: unknown) =>
      AppLogger.warning(`${tag}._prefetchMedia 视频预缓存失败 id=${id}: ${String(error)}`),
    );
  }
}

/** Shows nothing without tutorials. After a failure, they load again on the next opening or once back online. */
export function AcademySection() {
  const { value: tutorials = [], error } = useValue(newbieTutorialsControllerProvider);
  const reload = () => {
    if (error !== undefined) container.invalidate(newbieTutorialsControllerProvider);
  };
  const reopen = useEffectEvent(reload);
  useEffect(() => reopen(), []);
  useBackOnline(reload);
  if (tutorials.length === 0) return null;
  return (
    <section className={styles.section}>
      <img className={styles.title} src={academyTitle} alt="Zenvo学院" />
      <div className={styles.row}>
        {tutorials.map((tutorial) => (
          <PressScaleWrapper
            key={tutorial.id}
            label={tutorial.name || 'Zenvo学院'}
            onTap={() => showTutorialVideoDialog(tutorial)}
          >
            <div className={styles.card}>
              <AppCachedImage
                url={tutorial.coverUrl}
                label={`Zenvo学院封面_${tutorial.id}`}
                placeholder={null}
                errorBackground={null}
              />
            </div>
          </PressScaleWrapper>
        ))}
      </div>
    </section>
  );
}

function showTutorialVideoDialog(tutorial: NewbieTutorial): Promise<unknown> {
  return showDialog(<TutorialVideoDialog tutorial={tutorial} />, { barrier: '#0000008c' });
}

function TutorialVideoDialog({ tutorial }: { readonly tutorial: NewbieTutorial }) {
  const page = usePage();
  const [isPlaying, setIsPlaying] = useState(false);
  const { coverUrl, videoUrl, name } = tutorial;
  return (
    <div className={styles.dialog}>
      <div className={styles.video}>
        {isPlaying ? (
          <AppVideoPlayer source={videoUrl} coverUrl={coverUrl} isActive mode="controlled" autoplays />
        ) : (
          <>
            <AppCachedImage url={coverUrl} />
            <button className={styles.play} aria-label={`播放${name}`} onClick={() => setIsPlaying(true)}>
              <MdPlayArrow />
            </button>
          </>
        )}
      </div>
      <button className={styles.close} aria-label="关闭教程视频" onClick={() => page.close()}>
        <MdClose />
      </button>
    </div>
  );
}
