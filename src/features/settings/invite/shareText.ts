import { AppLogger } from '../../../core/log.ts';
import { settings } from '../../../core/settings.ts';
import { expiryOf, type InvitePageResponse } from './invitations.ts';

interface InviteShareText {
  readonly text: string;
  readonly downloadChannel: 'testflight' | 'app_store';
}

const channels: Readonly<Record<string, InviteShareText['downloadChannel']>> = {
  testflight: 'testflight',
  app_store: 'app_store',
  appstore: 'app_store',
};

const defaultText = `我正在参与「Zenvo」AI 绘画社区，邀请你一起体验！
AI 绘画创作；
创作者交流社区；
一起参与产品共创；
访问 ${settings.webPagesUrl} 了解更多`;

/** The invitation to paste into another app. Without a usable text from the service, it uses the default one. */
export function inviteShareText(invite: InvitePageResponse): InviteShareText {
  const { type, url, copy, inviteCode } = invite;
  const target = URL.parse(url.trim());
  const channel = channels[type.trim().toLowerCase()];
  const isUsable = channel !== undefined && target?.protocol === 'https:' && copy.trim() !== '';
  if (!isUsable) {
    AppLogger.warning(
      `[邀请分享][InviteShareSheet._shareTextResult] 服务端分享配置无效，使用本地TestFlight文案兜底，类型: ${type}，地址: ${url}`,
    );
  }
  const lines = [
    isUsable ? copy.trim() : defaultText,
    `邀请码：${inviteCode.trim()}`,
    `（邀请码仅限1人使用，${expiryOf(invite)}）`,
  ];
  return { text: lines.join('\n'), downloadChannel: isUsable ? channel : 'testflight' };
}
