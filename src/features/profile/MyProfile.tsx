import { useEffect, useEffectEvent, useState } from 'react';
import { MdMenu } from 'react-icons/md';
import { refuseIfRestricted, isBanned, requireLogin, restrictionNoticeText } from '../../account/guards.ts';
import { requirePhoneBinding } from '../../account/phone/requirePhoneBinding.ts';
import { authControllerProvider } from '../../account/session/authController.ts';
import { unreadTotal } from '../../community/messages/notifications.ts';
import { notificationUnreadCountProvider } from '../../community/messages/unreadCounts.ts';
import { avatarPage, openPublishEditor } from '../../community/pageLinks.ts';
import { PublishProgressCard } from '../../community/works/PublishProgressCard.tsx';
import { TrackingService } from '../../core/analytics.ts';
import { formatCompactCount } from '../../core/format.ts';
import { openLocation, routeLocation } from '../../core/navigation.ts';
import { container } from '../../core/state.ts';
import { emptyUser, type UserEntity } from '../../data/user.ts';
import { useSelected } from '../../ui/hooks.ts';
import { showOverlayToast } from '../../ui/notices.tsx';
import { useIsCovered, usePageLocation } from '../../ui/PageStackView.tsx';
import { TabParts } from '../../ui/TabParts.tsx';
import { showLikesSummary } from './likesSummary.tsx';
import styles from './MyProfile.module.css';
import { minePublishedControllerProvider } from './myWorks.ts';
import { ownTabs, PartView, refreshPart } from './ownTabs.tsx';
import { ProfileFrame, ProfileIdentity } from './ProfileFrame.tsx';

const auth = () => container.controller(authControllerProvider);

interface MyProfileProps {
  /** Opens the settings. Only the tab has this; the page has a back button instead. */
  readonly onMenu?: () => void;
}

/** The user's own profile, as a tab of the app or as a page. */
export function MyProfile({ onMenu }: MyProfileProps) {
  const user = useSelected(authControllerProvider, ({ value }) => value?.user) ?? emptyUser;
  const [selected, setSelected] = useState(0);
  /** The selected part of each tab. */
  const [selectedParts, setSelectedParts] = useState<Readonly<Record<number, number>>>({});
  const isTab = onMenu !== undefined;
  useFreshCounts(isTab);
  const publish = () => (isTab ? openLocation('/publish/library-select') : openPublishEditor());
  const tabs = ownTabs(publish);
  const partOf = (index: number) => tabs[index]!.parts[selectedParts[index] ?? 0]!;
  return (
    <ProfileFrame
      person={user}
      reloadPerson={() => auth().refreshUserDeduped()}
      onBackground={() => openLocation('/bg-preview')}
      onAvatar={() => openAvatar(user)}
      start={isTab ? <InviteButton /> : undefined}
      end={
        isTab && (
          <button className={styles.menu} aria-label="设置" onClick={onMenu}>
            <MdMenu />
          </button>
        )
      }
      header={
        <>
          <OwnHeader user={user} />
          <PublishProgressCard />
        </>
      }
      tabs={tabs.map(({ label, parts }, index) => ({
        label,
        content: (
          <TabParts
            parts={parts.map((part) => ({ label: part.label, content: <PartView part={part} /> }))}
            selectedIndex={selectedParts[index] ?? 0}
            onSelect={(part) => setSelectedParts({ ...selectedParts, [index]: part })}
          />
        ),
      }))}
      selectedIndex={selected}
      onSelect={setSelected}
      onRefresh={() => Promise.all([auth().refreshUserDeduped(), refreshPart(partOf(selected))])}
    />
  );
}

/** Reloads the counts when the profile appears and when notifications arrive. */
function useFreshCounts(isTab: boolean): void {
  const isCovered = useIsCovered();
  const location = usePageLocation();
  const isShown = !isCovered && (!isTab || location === '/mine');
  const unread = useSelected(notificationUnreadCountProvider, unreadTotal);
  const refresh = useEffectEvent(() => {
    void auth().refreshUserDeduped();
    void container.controller(minePublishedControllerProvider).renew();
  });
  useEffect(() => {
    if (isShown) refresh();
  }, [isShown, unread]);
}

function InviteButton() {
  const open = async () => {
    TrackingService.track('invite_click');
    if ((await requireLogin()) && (await requirePhoneBinding())) void openLocation('/invite');
  };
  return (
    <button className={styles.invite} onClick={() => void open()}>
      邀请好友
    </button>
  );
}

const openAvatar = ({ avatar }: UserEntity) => avatarPage.open({ 'avatar-url': avatar, 'auto-upload': true });

function OwnHeader({ user }: { readonly user: UserEntity }) {
  const edit = () => {
    if (!refuseIfRestricted()) void openLocation('/user-info');
  };
  const openFollows = (tab?: number) =>
    openLocation(routeLocation('/follows', { 'user-id': user.id, 'initial-tab': tab }));
  return (
    <div className={styles.own}>
      <ProfileIdentity
        person={user}
        onAvatar={() => openAvatar(user)}
        onName={edit}
        badge={
          isBanned(user) && (
            <button
              className={styles.restricted}
              onClick={() => showOverlayToast(restrictionNoticeText(user))}
            >
              账号受限
            </button>
          )
        }
      />
      <button className={styles.bio} onClick={edit}>
        {user.bio.trim() || '点击简介，留下痕迹...'}
      </button>
      <div className={styles.stats}>
        <Count label="关注" count={user.followingCount} onTap={() => openFollows()} />
        <Count label="粉丝" count={user.followerCount} onTap={() => openFollows(1)} />
        <Count
          label="获赞"
          count={user.likeReceivedCount}
          onTap={() => showLikesSummary(user.likeReceivedCount)}
        />
      </div>
    </div>
  );
}

interface CountProps {
  readonly label: string;
  readonly count: number;
  readonly onTap: () => unknown;
}

function Count({ label, count, onTap }: CountProps) {
  return (
    <button onClick={() => void onTap()}>
      <strong>{formatCompactCount(count)}</strong>
      {label}
    </button>
  );
}
