import type { ChannelEnd } from '../src/core/host/channel.ts';
import type {
  AppLinkAnswers,
  AppLinkCalls,
  WechatLaunchAnswers,
  WechatLaunchCalls,
} from '../src/core/host/links.ts';

/** The link is the page's original address, which the app later removes from the address bar. */
export function answerAppLinks(host: ChannelEnd): void {
  const link = location.pathname === '/' ? undefined : location.href;
  host.channel<AppLinkAnswers, AppLinkCalls>('zenva.art/app_links').answer({ getInitialLink: () => link });
  // Links from WeChat arrive like all others.
  host
    .channel<WechatLaunchAnswers, WechatLaunchCalls>('zenva.art/wechat_launch')
    .answer({ getExtMsg: () => undefined, attemptToResumeMsgFromWx: () => undefined });
}
