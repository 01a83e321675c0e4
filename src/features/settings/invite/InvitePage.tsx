import { useEffect, useRef, type ReactNode, type RefObject } from 'react';
import { MdAutoAwesome, MdChevronRight, MdOutlineConfirmationNumber, MdThumbUpOffAlt } from 'react-icons/md';
import { currentUserIdProvider } from '../../../account/session/authController.ts';
import headerPicture from '../../../assets/invite-header.svg';
import { TrackingService } from '../../../core/analytics.ts';
import { goToLocation, openLocation } from '../../../core/navigation.ts';
import { clamp } from '../../../core/pixels/geometry.ts';
import { asyncProvider, container } from '../../../core/state.ts';
import { dataOf } from '../../../data/repository.ts';
import { AppButton } from '../../../ui/AppButton.tsx';
import { AvatarImage } from '../../../ui/Avatar.tsx';
import { useValue } from '../../../ui/hooks.ts';
import { showOverlayToast } from '../../../ui/notices.tsx';
import { AppPageFrame, AppTopBar } from '../../../ui/PageFrame.tsx';
import { NetworkErrorView } from '../../../ui/PagedList.tsx';
import { ProgressBar } from '../../../ui/ProgressBar.tsx';
import { ScrollArea, useScroller } from '../../../ui/ScrollArea.tsx';
import { adaptiveValue, useLayout } from '../../../ui/theme.ts';
import { InviteRepository, validityOf, type InvitePageResponse } from './invitations.ts';
import styles from './InvitePage.module.css';
import { copyInvitation, showInviteShareSheet } from './InviteShareSheet.tsx';

const inviteProvider = asyncProvider(
  'inviteControllerProvider',
  async (ref) => {
    ref.watch(currentUserIdProvider);
    return dataOf(await InviteRepository.getInvitePage());
  },
  { lifetime: 'watched' },
);

async function refresh(): Promise<void> {
  if (!container.read(inviteProvider).isLoading) container.invalidate(inviteProvider);
  await container.ready(inviteProvider).catch(() => showOverlayToast('邀请页刷新失败，请稍后重试'));
}

export function InvitePage() {
  const { value: invite, error } = useValue(inviteProvider);
  const bar = useRef<HTMLDivElement>(null);
  useEffect(() => TrackingService.track('invite_page_show'), []);
  if (!invite && error !== undefined) {
    return (
      <AppPageFrame title="邀请好友">
        <ScrollArea onRefresh={refresh}>
          <NetworkErrorView message="邀请页数据加载失败" onRetry={refresh} />
        </ScrollArea>
      </AppPageFrame>
    );
  }
  const share = () => {
    if (!invite) showOverlayToast(stillLoading);
    else if (invite.inviteCode) void showInviteShareSheet(invite);
    else showOverlayToast('暂无可用邀请码，完成共创任务后可继续邀请');
  };
  return (
    <div className={styles.page}>
      <div ref={bar} className={styles.bar}>
        <AppTopBar title="邀请好友" transparent />
      </div>
      <ScrollArea onRefresh={refresh}>
        <FadingBar bar={bar} />
        <img className={styles.picture} src={headerPicture} alt="" />
        <div className={styles.content}>
          <UserCard invite={invite} />
          <Codes invite={invite} />
          <Tasks invite={invite} />
          <Rules />
        </div>
      </ScrollArea>
      <footer className={styles.bottom}>
        <AppButton height={44} onTap={share}>
          立即邀请好友
        </AppButton>
      </footer>
    </div>
  );
}

const stillLoading = '邀请页数据加载中，请稍后再试';

/** The top bar becomes opaque over this scroll distance, in pixels. */
const fadeDistance = 80;

function FadingBar({ bar }: { readonly bar: RefObject<HTMLElement | null> }) {
  const scroller = useScroller();
  useEffect(() => {
    if (!scroller) return undefined;
    const fade = () => {
      const share = clamp(scroller.scrollTop / fadeDistance, 0, 1);
      bar.current?.style.setProperty('--fade', String(share));
    };
    scroller.addEventListener('scroll', fade, { passive: true });
    return () => scroller.removeEventListener('scroll', fade);
  }, [bar, scroller]);
  return null;
}

interface SectionProps {
  /** Undefined while it loads. */
  readonly invite: InvitePageResponse | undefined;
}

function UserCard({ invite }: SectionProps) {
  const size = adaptiveValue(useLayout(), 52, 70);
  const copy = () => copyInvitation(invite!.inviteCode, { source: 'top' });
  return (
    <section className={styles.user}>
      <div className={styles.person}>
        <AvatarImage url={invite?.avatar ?? ''} size={size} ringWidth={2} ringColor="#ffffff" />
        <div>
          <strong>{invite ? invite.nickname || 'Zenvo创作者' : '-'}</strong>
          <span className={styles.badge}>
            <MdAutoAwesome />
            内测共创者
          </span>
        </div>
        <span className={styles.counts}>
          <Count label="发布作品" value={invite?.workCount} />
          <Count label="获赞" value={invite?.likeReceivedCount} />
        </span>
      </div>
      <div className={styles.code}>
        <span>邀请码</span>
        <strong>{invite?.inviteCode || '-'}</strong>
        <button aria-label="复制邀请码" disabled={!invite?.inviteCode} onClick={() => void copy()}>
          复制
        </button>
      </div>
      <p className={styles.validity}>
        {!invite ? '有效期：-' : invite.inviteCode ? validityOf(invite) : '完成共创任务，即可获得邀请码'}
      </p>
    </section>
  );
}

function Count({ label, value }: { readonly label: string; readonly value: number | undefined }) {
  return (
    <span className={styles.count}>
      <strong>{value ?? '-'}</strong>
      {label}
    </span>
  );
}

interface TitleProps {
  readonly title: string;
  readonly children?: ReactNode;
}

function SectionTitle({ title, children }: TitleProps) {
  return (
    <header className={styles.title}>
      <h2>{title}</h2>
      {children}
    </header>
  );
}

function Codes({ invite }: SectionProps) {
  const openRecords = () => {
    TrackingService.track('invite_record_click');
    void openLocation('/invite/codes');
  };
  const unused = invite?.unusedInviteCodeCount ?? '-';
  return (
    <section>
      <SectionTitle title="我的邀请码">
        <button className={styles.records} onClick={openRecords}>
          查看邀请记录
          <MdChevronRight />
        </button>
      </SectionTitle>
      <div className={styles.tiles}>
        <p>
          <strong>{unused}</strong>
          待使用邀请码
          <small>可邀请{unused}位好友</small>
        </p>
        <p>
          <strong>{invite?.usedInviteCodeCount ?? '-'}</strong>
          已使用邀请码
          <small>累计邀请成功</small>
        </p>
      </div>
    </section>
  );
}

const tasks = [
  {
    id: 'create_ai_work',
    type: 'create',
    icon: <MdAutoAwesome />,
    name: '完成一次AI创作',
    description: '从工作室发布一次AI创作',
    action: '立即创作',
    open: () => goToLocation('/composition'),
  },
  {
    id: 'work_5_likes',
    type: 'publish',
    icon: <MdThumbUpOffAlt />,
    name: '发布作品获赞',
    description: '发布作品累计获得5个赞',
    action: '立即发布',
    open: () => openLocation('/publish/library-select'),
  },
] as const;

function Tasks({ invite }: SectionProps) {
  const { weeklyGranted = 0, weeklyLimit = 0 } = invite ?? {};
  const share = weeklyLimit > 0 ? clamp(weeklyGranted / weeklyLimit, 0, 1) : 0;
  const start = ({ id, type, open }: (typeof tasks)[number]) => {
    if (!invite) {
      showOverlayToast(stillLoading);
      return;
    }
    TrackingService.track('invite_task_click', { task_id: id, action_type: type });
    void open();
  };
  return (
    <section>
      <SectionTitle title="共创任务">
        <span className={styles.subtitle}>参与共创，获取更多邀请码</span>
      </SectionTitle>
      <div className={styles.task}>
        <MdOutlineConfirmationNumber className={styles.icon} />
        <div>
          <strong>本周邀请码额度</strong>
          <span>每周最多新获得 {invite ? weeklyLimit : '-'} 条邀请码</span>
          <ProgressBar label="本周邀请码额度" value={share} />
        </div>
        <span className={styles.share}>{invite ? `${weeklyGranted}/${weeklyLimit}` : '-/-'}</span>
      </div>
      {tasks.map((task) => (
        <div key={task.id} className={styles.task}>
          <span className={styles.icon}>{task.icon}</span>
          <div>
            <strong>{task.name}</strong>
            <span>{task.description}</span>
          </div>
          <AppButton type="outline" width={88} height={32} fontSize={13} onTap={() => start(task)}>
            {task.action}
          </AppButton>
        </div>
      ))}
    </section>
  );
}

const rules = [
  '每个邀请码仅可使用一次',
  '邀请码有效期7天',
  '从工作室发布一次AI创作到社区可获得邀请码',
  '发布的一篇作品获得5个点赞即可获得邀请码',
];

function Rules() {
  return (
    <section>
      <SectionTitle title="邀请规则" />
      <div className={styles.rules}>
        <ol>
          {rules.map((rule) => (
            <li key={rule}>{rule}</li>
          ))}
        </ol>
        <p>
          感谢你参加Zenvo内测，每一次Bug反馈、每一条建议，都在帮助Zenvo变得更好。当你完成首次创作或参与测试后，将获得新的共创资格，可以邀请更多伙伴一起加入！
        </p>
      </div>
    </section>
  );
}
