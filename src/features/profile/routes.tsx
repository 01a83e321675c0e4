/*
 * Registers the profile pages under their paths and turns the text parameters of each address into
 * typed props. The page modules are imported dynamically, so opening one page doesn't need the
 * code of the others.
 */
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

/**
 * Shared by both preview pages, so pictures open and close in the same way.
 */
const pictureMotion: Motion = { kind: 'fade', in: 300, out: 300 };

export const profileRoutes = [
  route('/my-profile', MyProfile),
  route('/user-profile/:id', UserProfilePage, {
    guests: true,
    // The id stays text here; `UserProfilePage` parses it.
    read: (params) => ({ id: params.text('id') }),
  }),
  route('/follows', FollowListPage, {
    // A missing tab becomes 0, and clamping turns 7 into 1 and -1 into 0.
    read: (params) => ({
      userId: params.text('user-id'),
      initialTab: clamp(params.integer('initial-tab', 0), 0, 1),
    }),
  }),
  route(avatarPage, AvatarPreviewPage, {
    guests: true,
    // Editing is on unless the address says otherwise, so links to another user's avatar must pass
    // `can-edit` as false.
    read: (params) => ({
      avatarUrl: params.optionalText('avatar-url'),
      canEdit: params.flag('can-edit', true),
      autoUpload: params.flag('auto-upload', false),
    }),
    motion: pictureMotion,
  }),
  route('/bg-preview', BackgroundPreviewPage, {
    guests: true,
    // The same default applies to backgrounds.
    read: (params) => ({
      imageUrl: params.optionalText('image-url'),
      canEdit: params.flag('can-edit', true),
    }),
    motion: pictureMotion,
  }),
];
