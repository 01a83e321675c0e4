import { useRef } from 'react';
import { device } from '../../core/host/device.ts';
import { AppLogger } from '../../core/log.ts';
import { openLocation } from '../../core/navigation.ts';
import { settings } from '../../core/settings.ts';
import { asyncProvider, container } from '../../core/state.ts';
import { useValue } from '../../ui/hooks.ts';
import { MenuCard, MenuList, MenuRow } from '../../ui/MenuList.tsx';
import { LoadingSpinner } from '../../ui/LoadingSpinner.tsx';
import { showOverlayToast } from '../../ui/notices.tsx';
import { AppPageFrame } from '../../ui/PageFrame.tsx';
import { openAnnouncement } from '../../ui/pageLinks.ts';
import { usePage } from '../../ui/PageStackView.tsx';
import { showAppUpdateDialog } from './update/AppUpdateDialog.tsx';
import { AppUpdateService } from './update/AppUpdateService.ts';
import styles from './AboutPage.module.css';
import { askForDeveloperMode, developerModeProvider } from './developerMode.tsx';

const versionProvider = asyncProvider(
  'versionProvider',
  async () => {
    try {
      return (await device.call('getPackageInfo')).version;
    } catch (error) {
      AppLogger.error('[关于][AboutPage.versionProvider] 获取版本信息失败', error);
      return '';
    }
  },
  { lifetime: 'watched' },
);

/** The check starts when the page opens. If it fails, only a tap on the row shows an error. */
const updateProvider = asyncProvider(
  'updateProvider',
  () => AppUpdateService.checkForUpdate().catch(() => 'failed' as const),
  { lifetime: 'watched' },
);

export function AboutPage() {
  const isDeveloper = useValue(developerModeProvider);
  const version = useValue(versionProvider).value;
  return (
    <AppPageFrame title="关于Zenvo">
      <div className={styles.page}>
        <img className={styles.logo} src="/favicon.svg" alt="Zenvo" />
        <MenuList>
          <MenuCard>
            <MenuRow title="当前版本" value={version ? `v${version}` : '加载中...'} />
            <UpdateRow />
          </MenuCard>
          <MenuCard>
            <MenuRow title="隐私政策" onTap={() => openAnnouncement('隐私政策', 'privacy_policy')} />
            <MenuRow title="用户协议" onTap={() => openAnnouncement('用户协议', 'user_agreement')} />
            <MenuRow title="社区公约" onTap={() => openAnnouncement('社区公约', 'community_convention')} />
            {isDeveloper && <MenuRow title="查看日志" onTap={() => openLocation('/auth-logs')} />}
          </MenuCard>
        </MenuList>
        <AboutFooter />
      </div>
    </AppPageFrame>
  );
}

function UpdateRow() {
  const page = usePage();
  const { value, isLoading } = useValue(updateProvider);
  const offer = value !== 'failed' && value?.hasNewVersion ? value : undefined;
  const check = async () => {
    if (!offer) container.invalidate(updateProvider);
    const found = await container.ready(updateProvider);
    if (page.stack.top !== page) return;
    if (found === 'failed') showOverlayToast('检查更新失败，请稍后重试');
    else if (found.hasNewVersion) await showAppUpdateDialog(found);
    else showOverlayToast('当前已是最新版本');
  };
  if (isLoading)
    return <MenuRow title="检测更新" value={<LoadingSpinner size={16} label="正在检测" />} hasArrow />;
  const state = offer ? (
    <span className={styles.badge}>{offer.latestVersion ? `v${offer.latestVersion}` : '新版本'}</span>
  ) : (
    '已是最新版本'
  );
  return <MenuRow title="检测更新" value={state} onTap={check} />;
}

/** The longest pause between the seven taps that ask for the developer password. */
const maxTapPauseMs = 2000;

function AboutFooter() {
  const taps = useRef({ count: 0, last: -Infinity });
  const tap = (time: number) => {
    const { count, last } = taps.current;
    const next = time - last < maxTapPauseMs ? count + 1 : 1;
    taps.current = { count: next % 7, last: time };
    if (next === 7) void askForDeveloperMode();
  };
  return (
    <footer className={styles.footer} onClick={({ timeStamp }) => tap(timeStamp)}>
      <p>{settings.copyrightLine}</p>
      <p>{settings.ownerLine}</p>
    </footer>
  );
}
