/*
 * Shows the settings drawer with links to other pages, cache clearing, the support address and
 * signing out. It doesn't sign out itself: it closes with true once the user has confirmed, and
 * the caller acts on that. Links close the drawer without a value before they open their page. The
 * cache row reads its size from a provider, which clearing invalidates so that the size is
 * computed again.
 */
import contactPicture from '../../assets/dialog-contact.svg';
import logoutPicture from '../../assets/dialog-logout.svg';
import { cacheSizeProvider, clearAppCaches } from '../../core/caches.ts';
import { openLocation } from '../../core/navigation.ts';
import { settings } from '../../core/settings.ts';
import { container } from '../../core/state.ts';
import { wait } from '../../core/wait.ts';
import { AppButton } from '../../ui/AppButton.tsx';
import { copyText } from '../../ui/copyText.ts';
import { showConfirmDialog, showDrawer, type DialogProps } from '../../ui/dialogs.tsx';
import { useValue } from '../../ui/hooks.ts';
import { MenuCard, MenuList, MenuRow } from '../../ui/MenuList.tsx';
import { LoadingSpinner } from '../../ui/LoadingSpinner.tsx';
import { showCacheClearedToast, showOverlayNotice, showOverlayToast } from '../../ui/notices.tsx';
import { submit } from '../../ui/submit.ts';
import { adaptiveValue, useLayout } from '../../ui/theme.ts';
import { authControllerProvider } from '../../account/session/authController.ts';
import styles from './SettingsDrawer.module.css';

/** Resolves to whether the user wants to sign out. */
export async function showSettingsDrawer(): Promise<boolean> {
  // Closing the drawer in another way gives no true, so the comparison turns it into false.
  return (await showDrawer(SettingsDrawer)) === true;
}

/**
 * The entry without a location is drawn as a CacheRow. The others open their location when tapped.
 */
const entries = [
  ['账号与安全', '/account-security'],
  ['意见反馈', '/feedback'],
  ['清理缓存', undefined],
  ['黑名单', '/blacklist'],
  ['隐私设置', '/privacy-settings'],
  ['关于我们', '/about'],
] as const;

function SettingsDrawer({ close }: DialogProps<true>) {
  const layout = useLayout();
  const open = (location: string) => {
    close();
    void openLocation(location);
  };
  const signOut = async () => {
    // If the confirmation is declined, the drawer stays open.
    if (await confirmSignOut()) close(true);
  };
  return (
    <section className={styles.drawer}>
      <h2>设置</h2>
      <div className={styles.entries}>
        <MenuList>
          {entries.map(([title, location]) => (
            <MenuCard key={title}>
              {location ? <MenuRow title={title} onTap={() => open(location)} /> : <CacheRow title={title} />}
            </MenuCard>
          ))}
          <MenuCard>
            <MenuRow title="联系我们" value={settings.supportEmail} hasArrow={false} onTap={contactUs} />
          </MenuCard>
        </MenuList>
      </div>
      <footer>
        <AppButton
          height={adaptiveValue(layout, 44, 50)}
          fontSize={adaptiveValue(layout, 14, 18)}
          onTap={signOut}
        >
          退出登录
        </AppButton>
      </footer>
    </section>
  );
}

function CacheRow({ title }: { readonly title: string }) {
  const { value, isLoading, error } = useValue(cacheSizeProvider);
  // A spinner while the size is computed, then the size, or '-' if computing it has failed.
  const size = isLoading ? <LoadingSpinner size={16} label="正在计算" /> : error === undefined ? value : '-';
  return <MenuRow title={title} value={size} onTap={clearCaches} />;
}

async function clearCaches(): Promise<void> {
  const isConfirmed = await showConfirmDialog({
    title: '清理缓存',
    content: '只清理使用期间产生的临时数据，\n清理后不影响正常使用',
    confirmText: '确认清理',
    showCancel: false,
  });
  // There is no cancel button, so a dismissed dialog is how the user declines.
  if (!isConfirmed) return;
  await submit({ problem: '清理失败，请稍后重试' }, async () => {
    await clearAppCaches();
    showCacheClearedToast();
  });
  // Done whatever submit returned, because a clearing that failed halfway may still have changed
  // the size.
  container.invalidate(cacheSizeProvider);
}

async function confirmSignOut(): Promise<boolean> {
  // With || an empty nickname gets the fallback too, not just a missing one.
  const nickname = container.read(authControllerProvider).value?.user?.nickname || 'Zenvo创作者';
  const answer = await showConfirmDialog({
    picture: logoutPicture,
    titleView: (
      <>
        <span>确定退出账号</span> <span>@{nickname} 吗？</span>
      </>
    ),
    cancelButtonType: 'light',
  });
  return answer === true;
}

async function contactUs(): Promise<void> {
  const { supportEmail } = settings;
  const wantsToWrite = await showConfirmDialog({
    picture: contactPicture,
    title: '联系我们',
    content: `欢迎您提供宝贵的意见与建议，\n我们的官方邮箱是：\n${supportEmail}`,
    confirmText: '去发送',
    cancelText: '复制邮箱',
    cancelButtonType: 'light',
  });
  // The answer has three values: true is the button for writing, false the one for copying, and
  // undefined a dismissed dialog, which does nothing.
  if (wantsToWrite === undefined) return;
  // If the mail app has opened, nothing is left to do. Otherwise the address is copied as if the
  // user had asked for that, and the toast below explains why.
  if (wantsToWrite && (await openMailApp())) return;
  if (!(await copyText(supportEmail))) return;
  if (wantsToWrite) showOverlayToast('未能打开邮箱，已为您复制邮箱地址');
  else showOverlayNotice('邮箱已复制');
}

/** Browsers don't report whether a mail app has opened. If one has, the page has lost the focus. */
async function openMailApp(): Promise<boolean> {
  const subject = encodeURIComponent('关于ZenvoApp的反馈与建议');
  // The subject has to be encoded because it contains Chinese characters, which can't stand in a
  // mailto address as they are.
  location.assign(`mailto:${settings.supportEmail}?subject=${subject}`);
  // Gives the mail app a second to take the focus. The focus is checked once, after that.
  await wait(1000);
  return !document.hasFocus();
}
