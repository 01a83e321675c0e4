import { isHttpUrl, parseDeepLink, readLink } from '../core/links.ts';
import { openLocation, pageLink } from '../core/navigation.ts';
import { settings } from '../core/settings.ts';

/** Push messages may open only the app's own web pages, which must not link to other sites. */
export type AppWebViewPolicy = 'standard' | 'pushNotification';

export const webViewPage = pageLink<AppWebViewPolicy>('/webview');

const openWebViewPage = (title: string, url: string) => webViewPage.open({ title, url });

/** Opens what a banner or an official message leads to: any page of the app, or a web page. */
export function openLink(title: string, link: string): void {
  const isAppLink = readLink(link)?.scheme === 'zenva';
  const location = parseDeepLink(link) ?? (isAppLink ? link.trim().replace(/^\w+:\/*/, '/') : undefined);
  if (location !== undefined) void openLocation(location);
  // Only web addresses: a "javascript:" URL would run in the app.
  else if (isHttpUrl(link)) void openWebViewPage(title, link.trim());
}

type Announcement =
  | 'user_agreement'
  | 'privacy_policy'
  | 'community_convention'
  | 'account_deletion_protocol'
  | 'ai_generation_instructions';

export const announcementUrl = (name: Announcement) => `${settings.webPagesUrl}/announce/${name}.html`;

export const openAnnouncement = (title: string, name: Announcement) =>
  openWebViewPage(title, announcementUrl(name));
