import { useState, type ReactNode } from 'react';
import { MdOutlineIosShare } from 'react-icons/md';
import { authControllerProvider, isLoggedIn } from '../../account/session/authController.ts';
import { WorkCard } from '../../community/works/WorkCard.tsx';
import { WorkCards } from '../../community/works/WorkCards.tsx';
import type { WorkViewModel } from '../../community/works/works.ts';
import { formatCount } from '../../core/format.ts';
import { asJsonMap, extractItemsList, parseIntLenient, trimToNull, type JsonMap } from '../../core/json.ts';
import { container } from '../../core/state.ts';
import type { PagedListState } from '../../data/pagedList.ts';
import { shareText } from '../../media/sharing.ts';
import { tagShareContent } from '../../media/shareContent.ts';
import { showShareSheet } from '../../media/ShareSheet.tsx';
import { HeaderTabsPage } from '../../ui/HeaderTabsPage.tsx';
import { useSelected, useValue } from '../../ui/hooks.ts';
import { showOverlayToast } from '../../ui/notices.tsx';
import { EmptyView, NetworkErrorView, WaterfallSkeleton } from '../../ui/PagedList.tsx';
import { BackButton } from '../../ui/PageFrame.tsx';
import styles from './TagPage.module.css';
import { tagFeedControllerProvider, tagIdentityControllerProvider, type TagFeedSort } from './tags.ts';

interface TagPageProps {
  readonly name: string;
  readonly tagId?: number | undefined;
}

const sorts: readonly TagFeedSort[] = ['hot', 'latest'];
const labels = { hot: '热门', latest: '最新' };

/** Links in texts only have the tag's name, not its id. */
export function TagPage({ name, tagId = 0 }: TagPageProps) {
  return tagId > 0 ? <KnownTag name={name} tagId={tagId} /> : <NamedTag name={name} />;
}

function NamedTag({ name }: { readonly name: string }) {
  const { value, error, isLoading } = useValue(tagIdentityControllerProvider(name));
  if (value !== undefined) return <KnownTag name={name} tagId={value} />;
  const retry = () => container.invalidate(tagIdentityControllerProvider(name));
  const content = isLoading ? (
    <WaterfallSkeleton />
  ) : error === undefined ? (
    <NoWorks />
  ) : (
    <NetworkErrorView message="解析标签失败，请重试" onRetry={retry} />
  );
  return (
    <TagFrame
      name={name}
      views={0}
      interactions={0}
      hasFailed={error !== undefined && !isLoading}
      onRefresh={async () => retry()}
      contentOf={() => content}
    />
  );
}

function KnownTag({ name: givenName, tagId }: { readonly name: string; readonly tagId: number }) {
  const count = (key: string) => parseIntLenient(body?.[key]) ?? 0;
  const { body, hasFailed } = useSelected(tagFeedControllerProvider(tagId, 'hot'), headOf);
  // Older shared links only have the id.
  const name = (body && tagNameIn(body, tagId)) ?? givenName;
  const views = count('tagViewCount');
  const share = () => {
    const content = tagShareContent({ id: tagId, name, viewCount: views });
    return isLoggedIn(container.read(authControllerProvider))
      ? showShareSheet({ content })
      : shareText(content);
  };
  const refresh = async (sort: TagFeedSort) => {
    const problem = await container.controller(tagFeedControllerProvider(tagId, sort)).pull();
    if (problem !== undefined) showOverlayToast(problem);
  };
  return (
    <TagFrame
      name={name}
      views={views}
      interactions={count('tagInteractionCount')}
      hasFailed={hasFailed}
      onShare={share}
      onRefresh={refresh}
      contentOf={(sort) => (
        <WorkCards provider={tagFeedControllerProvider(tagId, sort)} empty={<NoWorks />}>
          {drawCard}
        </WorkCards>
      )}
    />
  );
}

function tagNameIn(works: JsonMap, tagId: number): string | null {
  const tags = extractItemsList(works).flatMap((work) => (Array.isArray(work.tags) ? work.tags : []));
  const known = tags.map(asJsonMap).find((tag) => parseIntLenient(tag?.id) === tagId);
  return trimToNull(known?.name);
}

const headOf = ({ body, errorMessage }: PagedListState<WorkViewModel>) => ({
  body,
  hasFailed: !body && errorMessage !== undefined,
});

interface TagFrameProps {
  readonly name: string;
  readonly views: number;
  readonly interactions: number;
  /** Hides the counts. */
  readonly hasFailed: boolean;
  readonly onShare?: () => unknown;
  readonly onRefresh?: (sort: TagFeedSort) => Promise<void>;
  readonly contentOf: (sort: TagFeedSort) => ReactNode;
}

function TagFrame({ name, views, interactions, hasFailed, onShare, onRefresh, contentOf }: TagFrameProps) {
  const [selected, setSelected] = useState(0);
  return (
    <HeaderTabsPage
      onRefresh={onRefresh && (() => onRefresh(sorts[selected]!))}
      bar={
        <div className={styles.bar}>
          <BackButton />
          <strong aria-hidden>#{name}</strong>
          <button aria-label="分享" disabled={!onShare} onClick={() => void onShare?.()}>
            <MdOutlineIosShare />
          </button>
        </div>
      }
      background={<div className={styles.background} />}
      header={
        <div className={styles.header}>
          <h1>#{name}</h1>
          <p data-unknown={hasFailed || undefined}>
            <span>{formatCount(views)}浏览</span>
            <span>{formatCount(interactions)}互动</span>
          </p>
        </div>
      }
      selectedIndex={selected}
      onSelect={setSelected}
      tabs={sorts.map((sort) => ({ label: labels[sort], content: contentOf(sort) }))}
    />
  );
}

const drawCard = (work: WorkViewModel, index: number) => <WorkCard work={work} index={index} />;

const NoWorks = () => <EmptyView message="该标签下暂无相关作品~" />;
