import { avatarPage } from '../../community/pageLinks.ts';
import type { Motion } from '../../core/pageStack.ts';
import { clamp } from '../../core/pixels/geometry.ts';
import { onDemand } from '../../ui/onDemand.tsx';
import { route } from '../../ui/route.tsx';

const MyProfile = onDemand(async () => (await import('./MyProfile.tsx')).MyProfile);
const UserProfilePage = onDemand(async () => (await import('./UserProfilePage.tsx')).UserProfilePage);
const FollowListPage = onDemand(async () => (await import('./FollowListPage.tsx')).FollowListPage);
const AvatarPreviewPage = onDemand(async () => (await import('./AvatarPreviewPage.tsx')).AvatarPreviewPage);
const BackgroundPreviewPage = onDemand(
  async () => (await import('./BackgroundPreviewPage.tsx')).BackgroundPreviewPage,
);

const pictureMotion: Motion = { kind: 'fade', in: 300, out: 300 };

export const profileRoutes = [
  route('/my-profile', MyProfile),
  route('/user-profile/:id', UserProfilePage, { guests: true, read: (given) => ({ id: given.text('id') }) }),
  route('/follows', FollowListPage, {
    read: (given) => ({
      userId: given.text('user-id'),
      initialTab: clamp(given.integer('initial-tab', 0), 0, 1),
    }),
  }),
  route(avatarPage, AvatarPreviewPage, {
    guests: true,
    read: (given) => ({
      avatarUrl: given.optionalText('avatar-url'),
      canEdit: given.flag('can-edit', true),
      autoUpload: given.flag('auto-upload', false),
    }),
    motion: pictureMotion,
  }),
  route('/bg-preview', BackgroundPreviewPage, {
    guests: true,
    read: (given) => ({
      imageUrl: given.optionalText('image-url'),
      canEdit: given.flag('can-edit', true),
    }),
    motion: pictureMotion,
  }),
];
