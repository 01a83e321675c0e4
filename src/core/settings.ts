/*
 * Build settings, from environment variables that start with VITE_. The defaults fit the local service, which serves
 * the app, the API, the web pages and the share links at one address.
 */
const env: Record<string, string | undefined> = import.meta.env;
const here = typeof location === 'undefined' ? 'http://localhost' : location.origin;

export const settings = {
  apiBaseUrl: env.VITE_API_URL ?? here,
  stagingApiBaseUrl: env.VITE_STAGING_API_URL ?? here,
  /** Suggested to developers who enter a custom address. */
  developerApiBaseUrl: env.VITE_DEVELOPER_API_URL ?? here,
  /** Host of the API that real users talk to. */
  productionApiHost: new URL(env.VITE_API_URL ?? here).host,
  /** Base address of the agreements and other web pages. */
  webPagesUrl: env.VITE_WEB_PAGES_URL ?? here,
  supportEmail: env.VITE_SUPPORT_EMAIL ?? 'support@zenvo.example',
  copyrightLine: env.VITE_COPYRIGHT_LINE ?? 'Copyright © Zenvo. All Rights Reserved.',
  ownerLine: env.VITE_OWNER_LINE ?? 'Zenvo 版权所有',
  /** SHA-256 of the password for the developer mode. Without one, nobody can enter it. */
  developerPasswordHash: env.VITE_DEVELOPER_PASSWORD_HASH ?? '',
  /** Host of shared links. */
  shareHost: env.VITE_SHARE_HOST ?? new URL(here).host,
  /** Hosts that resize their pictures on demand. */
  resizableImageHosts: (env.VITE_IMAGE_HOSTS ?? new URL(here).host).split(','),
  umengAndroidKey: env.VITE_UMENG_ANDROID_KEY ?? '',
  umengIosKey: env.VITE_UMENG_IOS_KEY ?? '',
  apmAppName: env.VITE_APM_APP_NAME ?? '',
  wechatAppId: env.VITE_WECHAT_APP_ID ?? '',
  qqAppId: env.VITE_QQ_APP_ID ?? '',
  douyinClientKey: env.VITE_DOUYIN_CLIENT_KEY ?? '',
  isProductionBuild: env.VITE_ENVIRONMENT === 'production',
} as const;
