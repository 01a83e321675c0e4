import { pageLink } from '../core/navigation.ts';
import { settings } from '../core/settings.ts';

/** Push messages may open only the app's own web pages, which must not link to other sites. */
export type AppWebViewPolicy = 'standard' | 'pushNotification';

export const webViewPage = pageLink<AppWebViewPolicy>('/webview');

export const openWebViewPage = (title: string, url: string) => webViewPage.open({ title, url });

type Announcement =
  | 'user_agreement'
  | 'privacy_policy'
  | 'community_convention'
  | 'account_deletion_protocol'
  | 'ai_generation_instructions';

export const announcementUrl = (name: Announcement) => `${settings.webPagesUrl}/announce/${name}.html`;

export const openAnnouncement = (title: string, name: Announcement) =>
  openWebViewPage(title, announcementUrl(name));
