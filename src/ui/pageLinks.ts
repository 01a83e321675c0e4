import { pageLink } from '../core/navigation.ts';
import { settings } from '../core/settings.ts';

/** Pages opened by a notification must be the app's own, and lead nowhere else. */
export type AppWebViewPolicy = 'standard' | 'pushNotification';

export const webViewPage = pageLink<AppWebViewPolicy>('/webview');

export const openWebViewPage = (title: string, url: string) => webViewPage.open({ title, url });

/** The service's own texts. */
type Announcement =
  | 'user_agreement'
  | 'privacy_policy'
  | 'community_convention'
  | 'account_deletion_protocol'
  | 'ai_generation_instructions';

export const announcementUrl = (name: Announcement) => `${settings.webPagesUrl}/announce/${name}.html`;

export const openAnnouncement = (title: string, name: Announcement) =>
  openWebViewPage(title, announcementUrl(name));
