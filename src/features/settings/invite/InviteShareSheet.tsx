import { MdClose, MdContentCopy } from 'react-icons/md';
import qqIcon from '../../../assets/provider-qq.svg';
import wechatIcon from '../../../assets/provider-wechat.svg';
import { TrackingService } from '../../../core/analytics.ts';
import { AppLogger } from '../../../core/log.ts';
import { qq, wechat } from '../../../core/host/socialSdks.ts';
import { ShareEntry } from '../../../media/ShareEntry.tsx';
import { copyText } from '../../../ui/copyText.ts';
import { showSheet } from '../../../ui/dialogs.tsx';
import { showOverlayToast } from '../../../ui/notices.tsx';
import { usePage } from '../../../ui/PageStackView.tsx';
import type { InvitePageResponse } from './invitations.ts';
import styles from './InviteShareSheet.module.css';
import { inviteShareText } from './shareText.ts';

export async function showInviteShareSheet(invite: InvitePageResponse): Promise<void> {
  await showSheet(<InviteShareSheet invite={invite} />);
}

/** Copies an invitation: only its code, or the whole text. */
export async function copyInvitation(
  text: string,
  origin: { readonly source: string; readonly download_channel?: string },
): Promise<void> {
  if (!(await copyText(text))) return;
  TrackingService.track('invite_copy', origin);
  showOverlayToast('邀请码已复制');
}

/** These apps accept no text from others, so the user has to paste it there. */
const apps = {
  wechat: {
    isInstalled: () => wechat.call('isInstalled'),
    open: () => wechat.call('openApp'),
    event: 'invite_share_wechat',
    missing: '未检测到微信，请先安装微信',
    copied: '邀请码已复制，请打开微信粘贴发送',
    problem: '打开微信失败',
  },
  qq: {
    isInstalled: () => qq.call('isInstalled'),
    open: () => qq.call('openApp'),
    event: 'invite_share_qq',
    missing: '未检测到 QQ，请先安装 QQ',
    copied: '邀请码已复制，请打开 QQ 粘贴发送',
    problem: '打开 QQ 失败',
  },
} as const;

function InviteShareSheet({ invite }: { readonly invite: InvitePageResponse }) {
  const page = usePage();
  const copy = async () => {
    const { text, downloadChannel } = inviteShareText(invite);
    await copyInvitation(text, { source: 'sheet', download_channel: downloadChannel });
    page.close();
  };
  const shareTo = async (app: (typeof apps)[keyof typeof apps]) => {
    try {
      const isInstalled = await app.isInstalled();
      if (!page.isOpen) return;
      if (!isInstalled) showOverlayToast(app.missing);
      else {
        const { text, downloadChannel } = inviteShareText(invite);
        if (!(await copyText(text))) return;
        TrackingService.track(app.event, { download_channel: downloadChannel });
        showOverlayToast(app.copied);
        await app.open();
      }
    } catch (error) {
      AppLogger.error(`[邀请分享][InviteShareSheet] ${app.problem}`, error);
      showOverlayToast(`${app.problem}，请稍后重试`);
    }
    page.close();
  };
  return (
    <div className={styles.sheet}>
      <button className={styles.close} aria-label="关闭" onClick={() => page.leave()}>
        <MdClose />
      </button>
      <h2>邀请好友</h2>
      <p>邀请好友一起参与Zenvo内测</p>
      <div className={styles.entries}>
        <ShareEntry icon={<MdContentCopy />} label="复制邀请码" onTap={copy} />
        <ShareEntry icon={wechatIcon} label="微信好友" onTap={() => shareTo(apps.wechat)} />
        <ShareEntry icon={qqIcon} label="QQ好友" onTap={() => shareTo(apps.qq)} />
      </div>
    </div>
  );
}
