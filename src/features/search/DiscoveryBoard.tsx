import { useRef, type ReactNode } from 'react';
import { MdChevronRight, MdEmojiEvents, MdLocalFireDepartment } from 'react-icons/md';
import { openRoleDetail } from '../../community/pageLinks.ts';
import type { RoleRankEntry } from '../../community/roles/roleRank.ts';
import { formatCountWan } from '../../core/format.ts';
import { openLocation } from '../../core/navigation.ts';
import { userMessage } from '../../core/problem.ts';
import { container } from '../../core/state.ts';
import { AvatarImage } from '../../ui/Avatar.tsx';
import { useValue } from '../../ui/hooks.ts';
import { EmptyView, NetworkErrorView } from '../../ui/PagedList.tsx';
import { slideTo, useShownPage } from '../../ui/slide.ts';
import styles from './DiscoveryBoard.module.css';
import { searchHomeControllerProvider } from './searchResults.ts';

/** Popular searches and popular roles: side by side, or one at a time on phones. */
export function DiscoveryBoard({ onChoose }: { readonly onChoose: (keyword: string) => void }) {
  const { value, error, isLoading } = useValue(searchHomeControllerProvider);
  const track = useRef<HTMLDivElement>(null);
  const [shown, follow] = useShownPage();
  if (!value && isLoading) return <SearchBoardSkeleton />;
  const { keywords = [], roles = [] } = value ?? {};
  const boards: readonly Board[] = [
    ...(keywords.length > 0
      ? [
          {
            label: '热搜',
            icon: <MdLocalFireDepartment />,
            content: <Keywords {...{ keywords, onChoose }} />,
          },
        ]
      : []),
    ...(roles.length > 0
      ? [{ label: '角色榜', icon: <MdEmojiEvents />, content: <Roles roles={roles} /> }]
      : []),
  ];
  if (boards.length === 0) {
    const reload = () => container.invalidate(searchHomeControllerProvider);
    return error !== undefined ? (
      <NetworkErrorView
        message={userMessage(error) ?? '搜索首页加载失败，请重试'}
        onRetry={reload}
        top="48px"
      />
    ) : (
      <EmptyView message="暂无发现内容" actionLabel="重新加载" onAction={reload} top="48px" />
    );
  }
  return (
    <section className={styles.section}>
      <div className={styles.titles}>
        {boards.map(({ label, icon }, index) => (
          <button key={label} aria-pressed={index === shown} onClick={() => slideTo(track.current!, index)}>
            {icon}
            {label}
          </button>
        ))}
      </div>
      <div ref={track} className={styles.track} onScroll={follow}>
        {boards.map(({ label, icon, content }, index) => (
          <div key={label} className={styles.page}>
            <h2>
              {icon}
              {label}
            </h2>
            <div className={styles.card} data-warm={index > 0 || undefined}>
              {content}
            </div>
          </div>
        ))}
      </div>
    </section>
  );
}

interface Board {
  readonly label: string;
  readonly icon: ReactNode;
  readonly content: ReactNode;
}

interface KeywordsProps {
  readonly keywords: readonly string[];
  readonly onChoose: (keyword: string) => void;
}

const Keywords = ({ keywords, onChoose }: KeywordsProps) =>
  keywords.map((keyword, index) => (
    <button key={index} className={styles.row} onClick={() => onChoose(keyword)}>
      <Rank place={index + 1} />
      <span className={styles.names}>
        <strong>{keyword}</strong>
      </span>
    </button>
  ));

function Roles({ roles }: { readonly roles: readonly RoleRankEntry[] }) {
  return (
    <>
      {roles.map(({ roleId, rank, name, ownerName, avatarUrl, heat }, index) => (
        <button key={roleId} className={styles.row} onClick={() => void openRoleDetail(roleId)}>
          <Rank place={rank >= 1 ? rank : index + 1} />
          <AvatarImage url={avatarUrl} size={40} label="" />
          <span className={styles.names}>
            <strong>{name}</strong>
            {ownerName !== '' && <small>@{ownerName}</small>}
          </span>
          <span className={styles.heat}>
            <MdLocalFireDepartment />
            {formatCountWan(heat)}
          </span>
        </button>
      ))}
      <button className={styles.all} onClick={() => void openLocation('/role-rank?period=total')}>
        查看总榜
        <MdChevronRight />
      </button>
    </>
  );
}

const Rank = ({ place }: { readonly place: number }) => (
  <span className={styles.rank} data-place={place}>
    {place}
  </span>
);

const SearchBoardSkeleton = () => (
  <section className={styles.section} role="status" aria-label="正在加载">
    <div className={styles.skeleton} />
  </section>
);
