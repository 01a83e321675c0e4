/*
 * Shows the profile of the user whose id is in the route: the signed-in user gets `MyProfile`,
 * anyone else a page with a header, a tab of works and a tab of role cards. `OthersProfile` reads
 * the profile from its controller and hands it to the header and the share action, which both cope
 * with it being undefined while it loads. `blacklistRelation` decides between the lists and a
 * notice, and between offering to block and to unblock. Follow lists and the likes summary ask for
 * a login first; sharing doesn't.
 */
import { useState, type ReactNode } from 'react';
import { MdOutlineIosShare } from 'react-icons/md';
import { requireLogin } from '../../account/guards.ts';
import { currentUserIdProvider, isLoggedIn } from '../../account/session/authController.ts';
import nobodyPicture from '../../assets/empty-people.svg';
import { avatarPage, openReportPage } from '../../community/pageLinks.ts';
import { askToBlock, askToUnblock } from '../../community/people/block.tsx';
import { useFollowerCount } from '../../community/people/follow.ts';
import { UserFollowButton } from '../../community/people/FollowButton.tsx';
import type { UserProfile } from '../../community/people/people.ts';
import { userProfileRolesControllerProvider } from '../../community/roles/roleLists.ts';
import { UserRoles } from '../../community/roles/RoleCards.tsx';
import { reportItem, WorkCard } from '../../community/works/WorkCard.tsx';
import type { WorkViewModel } from '../../community/works/works.ts';
import { formatCompactCount, formatCountWan } from '../../core/format.ts';
import { parseIntLenient } from '../../core/json.ts';
import { openLocation, routeLocation } from '../../core/navigation.ts';
import { userMessage } from '../../core/problem.ts';
import { container } from '../../core/state.ts';
import { displayAuthorName } from '../../data/user.ts';
import { shareText } from '../../media/sharing.ts';
import { userShareContent } from '../../media/shareContent.ts';
import { showShareSheet } from '../../media/ShareSheet.tsx';
import { AppButton } from '../../ui/AppButton.tsx';
import { useValue } from '../../ui/hooks.ts';
import { AppPageFrame } from '../../ui/PageFrame.tsx';
import { EmptyView, NetworkErrorView } from '../../ui/PagedList.tsx';
import { showLikesSummary } from './likesSummary.tsx';
import { MyProfile } from './MyProfile.tsx';
import { ProfileFrame, ProfileIdentity } from './ProfileFrame.tsx';
import { userProfileControllerProvider, userProfileWorksControllerProvider } from './userProfile.ts';
import styles from './UserProfilePage.module.css';
import { WorkCards } from '../../community/works/WorkCards.tsx';
import { isNotFound } from '../../data/repository.ts';

export function UserProfilePage({ id }: { readonly id: string }) {
  // When the parser yields no number the id becomes 0, so the providers below still get a number
  // as their key.
  const userId = parseIntLenient(id) ?? 0;
  // Without an account the strict comparison fails, so a guest gets the visitor's view, even for
  // id 0.
  return useValue(currentUserIdProvider) === userId ? <MyProfile /> : <OthersProfile userId={userId} />;
}

const blockedText = '你已将对方拉黑，无法查看其发布的内容';

function OthersProfile({ userId }: { readonly userId: number }) {
  const { value: profile, error, isLoading } = useValue(userProfileControllerProvider(userId));
  const profiles = container.controller(userProfileControllerProvider(userId));
  // Must stay above the early return, like the other hooks: React needs the same hooks in the same
  // order on each render.
  const [selected, setSelected] = useState(0);
  // Only the open tab: touching the other list's controller would load it.
  const refreshList = () =>
    selected === 0
      ? container.controller(userProfileWorksControllerProvider(userId)).refresh()
      : container.controller(userProfileRolesControllerProvider(userId)).refresh();
  // Renews the profile along with the open list, so the counts and the block state are fresh too.
  // The promise fulfils when both are done, and rejects as soon as one does.
  const refresh = () => Promise.all([profiles.renew(), refreshList()]);
  // Only a missing profile replaces the page; an error beside a profile that is at hand leaves it
  // on screen. During the first load the frame below is drawn with an undefined profile.
  if (!profile && !isLoading) {
    const message = userMessage(error) ?? '获取用户资料失败';
    // Trying again wouldn't help for a user who isn't found, so only other failures get a retry,
    // which reloads both the profile and the list.
    return (
      <AppPageFrame>
        {isNotFound(error) ? (
          <EmptyView message={message} picture={nobodyPicture} />
        ) : (
          <NetworkErrorView message={message} onRetry={refresh} />
        )}
      </AppPageFrame>
    );
  }

  // False while the profile loads. The comparison also tells TypeScript that `profile` is defined
  // wherever `isBlocked` is true, which the button in the footer relies on.
  const isBlocked = profile?.blacklistRelation === true;
  // Creating a list element doesn't mount it, so for a blocked user only the notice is rendered.
  const contentOf = (list: ReactNode) =>
    isBlocked ? <EmptyView message={blockedText} picture="" top="10vh" /> : list;
  const worksTab = (
    <WorkCards
      provider={userProfileWorksControllerProvider(userId)}
      empty={<EmptyView message="该用户还没有发布过作品~" top="10vh" />}
    >
      {drawWork}
    </WorkCards>
  );
  return (
    <div className={styles.page}>
      <div className={styles.profile}>
        <ProfileFrame
          person={profile}
          reloadPerson={() => profiles.renew()}
          onBackground={() =>
            openLocation(
              routeLocation('/bg-preview', {
                'image-url': profile?.profileBackground || undefined,
                'can-edit': false,
              }),
            )
          }
          end={
            <button className={styles.share} aria-label="分享" onClick={() => void share(userId, profile)}>
              <MdOutlineIosShare />
            </button>
          }
          header={<Header userId={userId} profile={profile} />}
          tabs={[
            { label: '作品', content: contentOf(worksTab) },
            { label: '角色卡', content: contentOf(<UserRoles userId={userId} />) },
          ]}
          selectedIndex={selected}
          onSelect={setSelected}
          onRefresh={refresh}
        />
      </div>
      {isBlocked && (
        <footer className={styles.unblock}>
          <AppButton height={48} onTap={() => unblock(profile)}>
            解除拉黑
          </AppButton>
        </footer>
      )}
    </div>
  );
}

/**
 * Lives outside the component, so `WorkCards` gets the same function on each render.
 */
const drawWork = (work: WorkViewModel, index: number) => (
  <WorkCard work={work} index={index} isOnAuthorsPage menu={[reportItem(work.id)]} />
);

interface HeaderProps {
  readonly userId: number;
  readonly profile: UserProfile | undefined;
}

function Header({ userId, profile }: HeaderProps) {
  // The counts are 0 until the profile arrives. These defaults replace undefined, but not null.
  const { followingCount = 0, likeReceivedCount = 0, bio } = profile ?? {};
  const followerCount = useFollowerCount(profile);
  // Without a tab the `/follows` route falls back to 0; the followers button passes 1.
  const openFollows = async (tab?: number) => {
    // Login comes first, even while the profile is still loading. `profile` belongs to the render
    // in which the button was tapped, so one that arrives during the login isn't seen and the tap
    // does nothing more.
    if (!(await requireLogin()) || !profile) return;
    void openLocation(routeLocation('/follows', { 'user-id': userId, 'initial-tab': tab }));
  };
  const showLikes = async () => {
    if (await requireLogin()) void showLikesSummary(likeReceivedCount);
  };
  return (
    <>
      <ProfileIdentity
        person={profile}
        onAvatar={() => avatarPage.open({ 'avatar-url': profile?.avatar || undefined, 'can-edit': false })}
      />
      {bio && <p className={styles.bio}>{bio}</p>}
      <div className={styles.counts}>
        <button onClick={() => void openFollows()}>
          <strong>{formatCompactCount(followingCount)}</strong>关注
        </button>
        <button onClick={() => void openFollows(1)}>
          <strong>{formatCountWan(followerCount)}</strong>粉丝
        </button>
        <button onClick={() => void showLikes()}>
          <strong>{formatCompactCount(likeReceivedCount)}</strong>获赞
        </button>
        {profile && (
          <span className={styles.follow}>
            {profile.blacklistRelation ? (
              <AppButton
                type="glass"
                width={100}
                height={32}
                cornerRadius={16}
                fontSize={13}
                onTap={() => unblock(profile)}
              >
                解除拉黑
              </AppButton>
            ) : (
              <UserFollowButton
                userId={userId}
                name={displayAuthorName(profile)}
                followState={profile.followState}
                isOnDark
              />
            )}
          </span>
        )}
      </div>
    </>
  );
}

/**
 * Shared by the footer, the header and the share sheet, so that all three ask with the same id and
 * name.
 */
const unblock = (profile: UserProfile) => askToUnblock({ id: profile.id, name: displayAuthorName(profile) });

async function share(userId: number, profile: UserProfile | undefined): Promise<void> {
  // The fallbacks let a profile that hasn't loaded be shared by its id. The sharer's id is read at
  // the moment of the tap, so no subscription is needed.
  const content = userShareContent({
    id: userId,
    nickname: profile?.nickname ?? null,
    followerCount: profile?.followerCount ?? 0,
    avatar: profile?.avatar ?? '',
    sharerId: container.read(currentUserIdProvider),
  });
  // Guests skip the sheet with its report and block actions, and share the text directly.
  if (!isLoggedIn()) {
    await shareText(content);
    return;
  }
  const name = displayAuthorName(profile);
  // The sheet gets either `onUnblock` or `onBlock`, never both. Blocking works with the id from
  // the route, so it is offered even without a profile.
  await showShareSheet({
    content,
    onReport: () => openReportPage(userId, 'user'),
    ...(profile?.blacklistRelation
      ? { onUnblock: () => unblock(profile) }
      : { onBlock: () => askToBlock({ id: userId, name, avatarUrl: profile?.avatar ?? null }) }),
  });
}
