import { app } from './channel.ts';

/** How links reach the app: the one that it was opened with, and those that come while it runs. */
export type AppLinkCalls = { getInitialLink: () => string | undefined };
export type AppLinkAnswers = { linkReceived: (link: string) => void };
export const appLinks = app.channel<AppLinkCalls, AppLinkAnswers>('zenva.art/app_links');

/** WeChat starts the app with a message, which says where to go; another one may come while it runs. */
export type WechatLaunchCalls = {
  getExtMsg: () => string | undefined;
  attemptToResumeMsgFromWx: () => void;
};
export type WechatLaunchAnswers = {
  messageReceived: (message: { readonly kind: string; readonly extMsg: string | undefined }) => void;
};
export const wechatLaunches = app.channel<WechatLaunchCalls, WechatLaunchAnswers>('zenva.art/wechat_launch');
