import { useEffect, useEffectEvent, useRef, useState, type CSSProperties } from 'react';
import { MdLocalFireDepartment } from 'react-icons/md';
import { openRoleDetail } from '../../../community/pageLinks.ts';
import { roleRankControllerProvider, type RoleRankEntry } from '../../../community/roles/roleRank.ts';
import { TrackingService } from '../../../core/analytics.ts';
import { formatCountWan, parseDateTime, twoDigits } from '../../../core/format.ts';
import { container } from '../../../core/state.ts';
import { AppCachedImage } from '../../../ui/AppImage.tsx';
import { AvatarImage } from '../../../ui/Avatar.tsx';
import { useSelected, useValue } from '../../../ui/hooks.ts';
import { EmptyView, NetworkErrorView } from '../../../ui/PagedList.tsx';
import { BackButton } from '../../../ui/PageFrame.tsx';
import { useIsCovered } from '../../../ui/PageStackView.tsx';
import { ScrollArea } from '../../../ui/ScrollArea.tsx';
import { useSwipe } from '../../../ui/swipe.ts';
import { TabPanes } from '../../../ui/TabPanes.tsx';
import { adaptiveValue, useLayout } from '../../../ui/theme.ts';
import styles from './RoleRankPage.module.css';

const periods = [
  { id: 'week', label: '周榜', rule: '按当前自然周所获热度排序' },
  { id: 'month', label: '月榜', rule: '按当前自然月所获热度排序' },
  { id: 'total', label: '总榜', rule: undefined },
] as const;

type Period = (typeof periods)[number];

/** The most popular roles of the week, the month, and of all time. */
export function RoleRankPage({ period = 'week' }: { readonly period?: string | undefined }) {
  const [selected, setSelected] = useState(() =>
    Math.max(
      0,
      periods.findIndex(({ id }) => id === period),
    ),
  );
  useState(() => TrackingService.track('role_rank_view'));
  useRefreshAfterVisits(selected);
  const show = (index: number) => {
    if (index === selected || !periods[index]) return;
    setSelected(index);
    TrackingService.track('role_rank_switch', { period: periods[index].id });
  };
  const swipe = useSwipe((direction) => show(selected + direction));
  return (
    <div className={styles.page}>
      <header className={styles.bar}>
        <BackButton />
        <h1>角色榜</h1>
        <RoleRankUpdateLabel period={periods[selected]!} />
      </header>
      <div className={styles.periods} role="tablist" style={{ '--index': selected } as CSSProperties}>
        {periods.map(({ id, label }, index) => (
          <button key={id} role="tab" aria-selected={index === selected} onClick={() => show(index)}>
            {label}
          </button>
        ))}
      </div>
      <div className={styles.panes} {...swipe}>
        <TabPanes
          selectedIndex={selected}
          panes={periods.map((period) => ({
            label: period.label,
            content: <RoleRankPeriodPane period={period} />,
          }))}
        />
      </div>
    </div>
  );
}

/**
 * Reloads each ranking when it is first shown, since the cached one may be old. Coming back from a role makes all of them
 * stale, since the visit may have changed its heat.
 */
function useRefreshAfterVisits(selected: number): void {
  const isCovered = useIsCovered();
  const stale = useRef(new Set<number>(periods.keys()));
  const refresh = useEffectEvent(async () => {
    if (!stale.current.delete(selected)) return;
    const rank = container.controller(roleRankControllerProvider(periods[selected]!.id));
    if ((await rank.refresh({ isSilent: true })) === 'failure') stale.current.add(selected);
  });
  useEffect(() => {
    if (isCovered) stale.current = new Set(periods.keys());
    else void refresh();
  }, [isCovered, selected]);
}

function RoleRankUpdateLabel({ period }: { readonly period: Period }) {
  const time = parseDateTime(
    useSelected(roleRankControllerProvider(period.id), ({ body }) => body?.generatedAt),
  );
  return (
    <span className={styles.time}>
      {time ? `更新于 ${twoDigits(time.getHours())}:${twoDigits(time.getMinutes())}` : '实时更新'}
    </span>
  );
}

const open = ({ roleId, rank }: RoleRankEntry) => {
  TrackingService.track('role_rank_click', { source: 'role_rank', role_id: roleId, rank });
  void openRoleDetail(roleId);
};

function RoleRankPeriodPane({ period }: { readonly period: Period }) {
  const provider = roleRankControllerProvider(period.id);
  const { items, isLoading, errorMessage } = useValue(provider);
  const ranks = container.controller(provider);
  const others = items.slice(3);
  return (
    <ScrollArea onRefresh={() => ranks.refresh()}>
      <div className={styles.rank}>
        {period.rule !== undefined && <p className={styles.rule}>{period.rule}</p>}
        <div className={styles.podium}>
          {places.map((place) => (
            <RoleRankPodiumSlot
              key={place.rank}
              place={place}
              entry={items[place.rank - 1]}
              isLoading={isLoading}
            />
          ))}
        </div>
        <div className={styles.card}>
          {isLoading ? (
            <div role="status" aria-label="正在加载" className={styles.skeleton}>
              <i />
              <i />
              <i />
              <i />
            </div>
          ) : errorMessage !== undefined && others.length === 0 ? (
            <NetworkErrorView message={errorMessage} onRetry={() => ranks.refresh()} top="24px" />
          ) : others.length === 0 ? (
            <EmptyView message={items.length === 0 ? '暂无角色榜数据' : '暂无更多排名'} top="24px" />
          ) : (
            others.map((entry, index) => (
              <RoleRankListRow key={entry.roleId} entry={entry} rank={index + 4} />
            ))
          )}
          {errorMessage !== undefined && others.length > 0 && (
            <button className={styles.retry} onClick={() => void ranks.refresh()}>
              {errorMessage}
            </button>
          )}
        </div>
      </div>
    </ScrollArea>
  );
}

const handleOf = ({ ownerName }: RoleRankEntry) =>
  ownerName.startsWith('@') ? ownerName : `@${ownerName || 'xxx'}`;

/** From left to right. */
const places = [
  { rank: 2, numeral: '二', color: '#c8a2df', heatColor: '#8a52bd' },
  { rank: 1, numeral: '一', color: '#ffab57', heatColor: '#b35a00' },
  { rank: 3, numeral: '三', color: '#faaad9', heatColor: '#b8408f' },
] as const;

interface RoleRankPodiumSlotProps {
  readonly place: (typeof places)[number];
  readonly entry: RoleRankEntry | undefined;
  readonly isLoading: boolean;
}

function RoleRankPodiumSlot({
  place: { rank, numeral, color, heatColor },
  entry,
  isLoading,
}: RoleRankPodiumSlotProps) {
  const [first, others] = adaptiveValue(useLayout(), [84, 64], [116, 88]);
  const name = entry?.name ?? '空位';
  return (
    <button
      className={styles.place}
      data-rank={rank}
      style={{ '--color': color, '--heat': heatColor } as CSSProperties}
      aria-label={`第${numeral}名${name}`}
      disabled={!entry}
      onClick={() => entry && open(entry)}
    >
      <span className={styles.avatar} data-loading={isLoading || undefined}>
        <AvatarImage
          url={entry?.avatarUrl}
          size={rank === 1 ? first : others}
          ringWidth={3}
          ringColor={color}
          label=""
        />
        <Crown />
      </span>
      {entry && (
        <>
          <strong>{entry.name}</strong>
          <span className={styles.handle}>{handleOf(entry)}</span>
          <Heat heat={entry.heat} />
        </>
      )}
      <span className={styles.step}>{rank}</span>
    </button>
  );
}

const Crown = () => (
  <svg className={styles.crown} viewBox="0 0 24 20" aria-hidden>
    <path d="M3 17 1 5l6 4 5-8 5 8 6-4-2 12Z" />
  </svg>
);

const Heat = ({ heat }: { readonly heat: number }) => (
  <span className={styles.heat}>
    <MdLocalFireDepartment />
    {formatCountWan(heat)}
  </span>
);

function RoleRankListRow({ entry, rank }: { readonly entry: RoleRankEntry; readonly rank: number }) {
  const shown = entry.rank >= 1 ? entry.rank : rank;
  const size = adaptiveValue(useLayout(), 48, 60);
  return (
    <button
      className={styles.row}
      aria-label={`查看第${shown}名角色${entry.name}`}
      onClick={() => open(entry)}
    >
      <span className={styles.number}>{shown}</span>
      <span className={styles.picture} style={{ width: size, height: size }}>
        {entry.avatarUrl !== '' && (
          <AppCachedImage url={entry.avatarUrl} width={size} height={size} placeholder={null} />
        )}
      </span>
      <span className={styles.names}>
        <strong>{entry.name}</strong>
        {handleOf(entry)}
      </span>
      <Heat heat={entry.heat} />
    </button>
  );
}
