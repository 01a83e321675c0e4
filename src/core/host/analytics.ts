import { app } from './channel.ts';

/** Every method must answer `true`. */
export type AnalyticsMethods = {
  initialize: (options: {
    readonly androidAppKey: string;
    readonly iosAppKey: string;
    readonly channel: string;
    readonly enableLog: boolean;
  }) => boolean;
  trackEvent: (event: {
    readonly eventName: string;
    readonly properties: Readonly<Record<string, string>>;
  }) => boolean;
  beginPage: (page: { readonly pageName: string }) => boolean;
  endPage: (page: { readonly pageName: string }) => boolean;
  setUserId: (user: { readonly userId: string }) => boolean;
  clearUserId: () => boolean;
};

export const UmengAnalyticsBridge = app.channel<AnalyticsMethods>('art.zenva.canvas/umeng_analytics');

export type CrashReportMethods = {
  start: (options: { readonly appName: string; readonly version: string }) => void;
  reportError: (report: { readonly error: string; readonly stack: string }) => void;
};

export const crashReports = app.channel<CrashReportMethods>('art.zenva.canvas/umeng_apm');
