import type { ChannelEnd } from '../src/core/host/channel.ts';
import type {
  AppLinkAnswers,
  AppLinkCalls,
  WechatLaunchAnswers,
  WechatLaunchCalls,
} from '../src/core/host/links.ts';

/** The link is the address that the page was opened with, before the app takes it out of the address bar. */
export function answerAppLinks(host: ChannelEnd): void {
  const link = location.pathname === '/' ? undefined : location.href;
  host.channel<AppLinkAnswers, AppLinkCalls>('zenva.art/app_links').answer({ getInitialLink: () => link });
  // WeChat opens addresses, which the browser hands over like all others.
  host
    .channel<WechatLaunchAnswers, WechatLaunchCalls>('zenva.art/wechat_launch')
    .answer({ getExtMsg: () => undefined, attemptToResumeMsgFromWx: () => undefined });
}
