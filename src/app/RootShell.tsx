import { useEffect, useState, type ComponentProps, type ComponentType, type ReactNode } from 'react';
import { TrackingService } from '../core/analytics.ts';
import { AppEventBus } from '../core/events.ts';
import { preferences } from '../core/storage.ts';
import { readLink } from '../core/links.ts';
import { AppLogger } from '../core/log.ts';
import { goHome, goToLocation } from '../core/navigation.ts';
import { container } from '../core/state.ts';
import { wait } from '../core/wait.ts';
import { askAboutPendingDeletion } from '../account/deletion/pendingDeletion.tsx';
import { refuseDuringLogout, requireLogin } from '../account/guards.ts';
import { LoginPromptCard } from '../account/LoginPromptCard.tsx';
import {
  authControllerProvider,
  currentUserIdProvider,
  isLoggedIn,
} from '../account/session/authController.ts';
import { endSession } from '../account/session/endSession.ts';
import { unreadTotal } from '../community/messages/notifications.ts';
import { notificationUnreadCountProvider } from '../community/messages/unreadCounts.ts';
import { whenReachable } from '../data/network.ts';
import { homeTabTapped } from '../features/feed/FeedPage.tsx';
import { HomePage } from '../features/feed/HomePage.tsx';
import { PublishOverlay, showPublishOverlay } from '../features/publish/showPublishOverlay.tsx';
import { showSettingsDrawer } from '../features/settings/SettingsDrawer.tsx';
import { AppUpdateChecker } from '../features/settings/update/AppUpdateChecker.ts';
import { WorkDetailPage } from '../features/work/routes.tsx';
import { useValue } from '../ui/hooks.ts';
import { HideOnScrollBottomBar } from '../ui/HideOnScrollBottomBar.tsx';
import { showOverlayToast } from '../ui/notices.tsx';
import { onDemand } from '../ui/onDemand.tsx';
import { PageBoundary } from '../ui/PageBoundary.tsx';
import { PageStackView, useIsCovered, usePage, usePageLocation } from '../ui/PageStackView.tsx';
import { unfocus } from '../ui/theme.ts';
import { clipboardLinkTargetProvider } from './clipboardLinks.tsx';
import styles from './RootShell.module.css';
import { PublishIcon, TabIcon } from './TabIcon.tsx';

/** Tabs have no back button. */
const TabFrame = ({ children }: { readonly children: ReactNode }) => children;

const LoginTab = onDemand(async () => (await import('../account/login/LoginPage.tsx')).LoginPage, TabFrame);
const StudioPage = onDemand(
  async () => (await import('../features/studio/StudioPage.tsx')).StudioPage,
  TabFrame,
);
const MessagesPage = onDemand(
  async () => (await import('../features/messages/MessagesPage.tsx')).MessagesPage,
  TabFrame,
);
const MyProfile = onDemand(
  async () => (await import('../features/profile/MyProfile.tsx')).MyProfile,
  TabFrame,
);

/** The home page loads first. */
const preloadDelayMs = 1500;

/** The tab loads its own pictures first. */
const warmUpDelayMs = 3000;
const quietMs = 5000;

/** People can write posts and create roles offline, so this code has to load while there is a connection. */
const usedOffline = [
  () => import('../features/publish/PublishPage.tsx'),
  () => import('../features/publish/LibrarySelectPage.tsx'),
  () => import('../features/role/create/RoleEditorPage.tsx'),
  () => import('../media/CropPage.tsx'),
];

interface Tab {
  readonly path: string;
  readonly label: string;
  readonly icon: ComponentProps<typeof TabIcon>['name'];
  readonly Content: ComponentType;
}

const home: Tab = {
  path: '/',
  label: '首页',
  icon: 'home',
  Content: HomeTab,
};
const studio: Tab = {
  path: '/composition',
  label: '工作室',
  icon: 'studio',
  Content: StudioPage,
};
const message: Tab = {
  path: '/message',
  label: '消息',
  icon: 'message',
  Content: MessagesPage,
};
const mine: Tab = {
  path: '/mine',
  label: '我的',
  icon: 'mine',
  Content: () => <MyProfile onMenu={() => void openMineMenu()} />,
};

async function openMineMenu(): Promise<void> {
  if (await showSettingsDrawer()) await endSession('logout', '/');
}

const tabs = [home, studio, message, mine];

/** For optional work whose code may fail to load. The next start tries again. */
function skipUntilNextStart(error: unknown): void {
  AppLogger.warning(`[主框架][RootShell] 留待下次启动: ${String(error)}`);
}

async function isPosting(): Promise<boolean> {
  // The first screen does without this script.
  const { publishTaskManagerProvider } = await import('../community/works/publishing.ts');
  return container.read(publishTaskManagerProvider) !== undefined;
}

function HomeTab() {
  const isCovered = useIsCovered();
  const isHere = usePageLocation() === '/' && !isCovered;
  const isLinkOffered = useValue(clipboardLinkTargetProvider) !== undefined;
  const userId = useValue(currentUserIdProvider);
  const page = usePage();
  useEffect(() => {
    if (!isHere || isLinkOffered) return undefined;
    const leaving = new AbortController();
    // Show one dialog after the other.
    const ask = async () => {
      await AppUpdateChecker.checkOnce();
      // After publishing, people wait for their work to appear, and may share it.
      if (await isPosting()) return;
      // Whoever has just come here may be about to open something else.
      await wait(quietMs, leaving.signal);
      const { requestNotifications } = await import('../features/push/permission.tsx');
      if (await isPosting()) return;
      if (leaving.signal.aborted || userId === undefined || page.stack.top !== page) return;
      await requestNotifications();
    };
    ask().catch(skipUntilNextStart);
    return () => leaving.abort();
  }, [isHere, isLinkOffered, userId, page]);
  return <HomePage />;
}

/** The four tabs and the tab bar. Each tab keeps its state and scroll position. */
export function RootShell() {
  const page = usePage();
  const path = readLink(usePageLocation())?.path;
  const routeTab = tabs.find((tab) => tab.path === path) ?? home;
  const auth = useValue(authControllerProvider);
  const isSignedIn = isLoggedIn(auth);
  const userId = auth.value?.user?.id;
  const unread = unreadTotal(useValue(notificationUnreadCountProvider));
  /** The tab that a guest has tapped. It shows the login instead. */
  const [wantedTab, setWantedTab] = useState<Tab | undefined>();
  const loginTab = wantedTab ?? (isSignedIn || routeTab === home ? undefined : routeTab);
  const [opened, setOpened] = useState<readonly Tab[]>([home]);
  if (isSignedIn && !opened.includes(routeTab)) setOpened([...opened, routeTab]);
  const [inner] = useState(() => page.nest());
  useEffect(() => {
    if (!isSignedIn || userId === undefined) return;
    void askAboutPendingDeletion();
    import('../features/work/comments/unsent.ts')
      .then(({ finishWithdrawalsOf }) => finishWithdrawalsOf(userId))
      .catch(skipUntilNextStart);
    import('../features/publish/unfinished.tsx')
      .then(({ offerGhostDraftRecovery }) => offerGhostDraftRecovery())
      .catch(skipUntilNextStart);
    if (preferences.keys('role_editor_draft_').length > 0) {
      import('../community/roles/oldRoleDrafts.ts')
        .then(({ adoptOldRoleDrafts }) => adoptOldRoleDrafts())
        .catch(skipUntilNextStart);
    }
  }, [isSignedIn, userId]);
  useEffect(() => {
    const timer = setTimeout(() => {
      // Most people open a work first, so its page must appear at once.
      WorkDetailPage.preload();
      StudioPage.preload();
      MessagesPage.preload();
      MyProfile.preload();
      LoginTab.preload();
      PublishOverlay.preload();
      for (const load of usedOffline) load().catch(skipUntilNextStart);
    }, preloadDelayMs);
    return () => clearTimeout(timer);
  }, []);

  useEffect(() => {
    if (!isSignedIn) return undefined;
    const timer = setTimeout(() => {
      whenReachable()
        .then(() => import('../features/studio/openCanvas.ts'))
        .then(({ warmUpDrawing }) => warmUpDrawing())
        .catch(skipUntilNextStart);
    }, warmUpDelayMs);
    return () => clearTimeout(timer);
  }, [isSignedIn]);

  const openTab = (tab: Tab) => {
    inner.closeAll();
    if (tab === message) TrackingService.track('message_tab_click', { is_authenticated: isSignedIn });
    if (tab === home) {
      if (routeTab === home && !loginTab) AppEventBus.fire(homeTabTapped, undefined);
      setWantedTab(undefined);
      goHome();
    } else if (refuseDuringLogout()) return;
    else if (isSignedIn) goToLocation(tab.path);
    else setWantedTab(tab);
  };
  const openLoginTab = () => {
    unfocus();
    setWantedTab(undefined);
    goToLocation((loginTab ?? home).path);
  };
  const publish = () => {
    inner.closeAll();
    if (loginTab && !auth.value?.isLoggingOut) showOverlayToast('登录后可发布作品');
    else void showPublishOverlay();
  };

  const bar = (
    <ShellTabBar selected={loginTab ?? routeTab} unread={unread} onTap={openTab} onPublish={publish} />
  );
  return (
    <HideOnScrollBottomBar bar={bar} view={loginTab ? 'login' : routeTab.path}>
      {tabs
        .filter((tab) => tab === home || (isSignedIn && opened.includes(tab)))
        .map((tab) => {
          const isShown = tab === routeTab && !loginTab;
          return (
            <div
              // Another account gets new pages.
              key={tab === home ? tab.path : `${tab.path} ${userId}`}
              className={styles.tab}
              data-covered={!isShown || undefined}
              inert={!isShown}
            >
              <PageBoundary>
                <tab.Content />
              </PageBoundary>
            </div>
          );
        })}
      {!isSignedIn && !loginTab && (
        <div className={styles.prompt}>
          <LoginPromptCard onTap={requireLogin} />
        </div>
      )}
      {loginTab && (
        <div className={styles.tab}>
          <LoginTab showBack={false} onLoginSuccess={openLoginTab} />
        </div>
      )}
      <div className={styles.inner}>
        <PageStackView stack={inner} />
      </div>
    </HideOnScrollBottomBar>
  );
}

interface TabBarProps {
  readonly selected: Tab;
  readonly unread: number;
  readonly onTap: (tab: Tab) => void;
  readonly onPublish: () => void;
}

function ShellTabBar({ selected, unread, onTap, onPublish }: TabBarProps) {
  const button = (tab: Tab) => {
    const badge = tab === message && unread > 0 ? (unread > 99 ? '99+' : String(unread)) : undefined;
    return (
      <button
        className={styles.tabButton}
        aria-label={badge ? `${tab.label}，${badge}条未读` : tab.label}
        aria-current={tab === selected ? 'page' : undefined}
        onClick={() => onTap(tab)}
      >
        <TabIcon name={tab.icon} isSelected={tab === selected} />
        {badge && <span className={styles.badge}>{badge}</span>}
      </button>
    );
  };
  return (
    <nav className={styles.bar} aria-label="主导航">
      {button(home)}
      {button(studio)}
      <button className={styles.publish} aria-label="发布" onClick={onPublish}>
        <PublishIcon />
      </button>
      {button(message)}
      {button(mine)}
    </nav>
  );
}
