import { app } from './channel.ts';

/** Links to the app: the one that has started it, and those that arrive while it runs. */
export type AppLinkCalls = { getInitialLink: () => string | undefined };
export type AppLinkAnswers = { linkReceived: (link: string) => void };
export const appLinks = app.channel<AppLinkCalls, AppLinkAnswers>('zenva.art/app_links');

/** WeChat opens the app with a message that contains a link. More may arrive while the app runs. */
export type WechatLaunchCalls = {
  getExtMsg: () => string | undefined;
  attemptToResumeMsgFromWx: () => void;
};
export type WechatLaunchAnswers = {
  messageReceived: (message: { readonly kind: string; readonly extMsg: string | undefined }) => void;
};
export const wechatLaunches = app.channel<WechatLaunchCalls, WechatLaunchAnswers>('zenva.art/wechat_launch');
