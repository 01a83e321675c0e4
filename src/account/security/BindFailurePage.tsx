import douyinIcon from '../../assets/provider-douyin.svg';
import qqIcon from '../../assets/provider-qq.svg';
import wechatIcon from '../../assets/provider-wechat.svg';
import warningPicture from '../../assets/dialog-warning.svg';
import { Problem } from '../../core/problem.ts';
import { container } from '../../core/state.ts';
import { AppButton } from '../../ui/AppButton.tsx';
import { AvatarImage } from '../../ui/Avatar.tsx';
import { showConfirmDialog } from '../../ui/dialogs.tsx';
import { showLoading } from '../../ui/loading.tsx';
import { showOverlayToast } from '../../ui/notices.tsx';
import { AppPageFrame } from '../../ui/PageFrame.tsx';
import { usePage } from '../../ui/PageStackView.tsx';
import { submit } from '../../ui/submit.ts';
import { adaptiveValue, useLayout } from '../../ui/theme.ts';
import { endSession } from '../session/endSession.ts';
import { authBindingsControllerProvider, type BindableProvider } from './authBindings.ts';
import styles from './BindFailurePage.module.css';

interface BindFailurePageProps {
  /** "phone" or a social app, such as "wechat". */
  readonly type: string;
  /** The account that already has it. */
  readonly nickname: string;
  readonly avatar: string;
  /** The bound number or social account, as that account shows it. */
  readonly name: string;
  /** The phone number that the user typed. */
  readonly targetValue: string;
}

interface Social {
  readonly label: string;
  readonly icon?: string;
  /** Missing if the service can't bind this kind of account. */
  readonly provider?: BindableProvider;
}

const socials: Readonly<Record<string, Social>> = {
  wechat: { label: '微信', icon: wechatIcon, provider: 'WECHAT' },
  qq: { label: 'QQ', icon: qqIcon, provider: 'QQ' },
  douyin: { label: '抖音', icon: douyinIcon, provider: 'DOUYIN' },
  apple: { label: 'Apple' },
};

const unknown: Social = { label: '账号' };

/** Shows which account already has the phone number or social login, and offers ways to solve that. */
export function BindFailurePage({ type, nickname, avatar, name, targetValue }: BindFailurePageProps) {
  const page = usePage();
  const height = adaptiveValue(useLayout(), 44, 52);
  const isPhone = type === 'phone';
  const { label, icon } = socials[type] ?? unknown;

  const signInThere = async () => {
    const isSure = await showConfirmDialog({
      title: '登录已有账号',
      content: '将先退出当前账号。没有发布的作品留在当前账号里，重新登录后可以继续。',
      confirmText: '去登录',
      cancelButtonType: 'light',
    });
    if (!isSure || !page.isOpen) return;
    // Hidden when this page closes.
    showLoading();
    await endSession('logout', '/login');
  };
  const takeOver = async () => {
    const isConfirmed = await showConfirmDialog({
      picture: warningPicture,
      title: '重要提醒',
      contentView: <p className={styles.warning}>{takeOverWarning(type, name, nickname)}</p>,
      confirmText: '确认换绑',
      cancelText: '暂不换绑',
      cancelButtonType: 'text',
      verticalButtons: true,
    });
    if (!isConfirmed || !page.isOpen) return;
    const provider = socials[type]?.provider;
    const result = await submit({ waiting: '换绑中...', problem: '网络错误，换绑失败' }, async () => {
      if (!provider) throw new Problem(type === 'apple' ? '苹果绑定失败，请重试' : '暂不支持该绑定类型');
      const answer = await container.controller(authBindingsControllerProvider).bind(provider, true);
      if (answer?.success !== false) return answer;
      throw new Problem(`该${label}仍被其他账号绑定，请稍后重试或联系客服`);
    });
    if (!result || !page.isOpen) return;
    showOverlayToast('换绑成功');
    page.close();
  };

  const buttons = (
    <div className={styles.buttons}>
      <AppButton height={height} onTap={isPhone ? signInThere : takeOver}>
        {isPhone ? '登录已有账号' : '换绑为当前账号'}
      </AppButton>
      <AppButton type="outline" height={height} onTap={() => page.close()}>
        {isPhone ? '为当前账号绑定新手机号' : '暂不换绑'}
      </AppButton>
    </div>
  );
  return (
    <AppPageFrame title={isPhone ? '绑定手机' : '绑定失败'} bottom={buttons}>
      <div className={styles.content}>
        <h2>
          {type === 'apple' ? (
            '该 Apple 账号已被下方账号绑定'
          ) : (
            <>
              {isPhone ? '手机号' : label} <span>{name}</span> 已被下方账号绑定
            </>
          )}
        </h2>
        {isPhone && (
          <p>如需换绑为当前登录账号，请在更改下方已有账号的绑定手机号或注销下方已有账号后重新绑定</p>
        )}
        <section className={styles.account}>
          <AvatarImage url={avatar} size={48} />
          <div>
            <b>{nickname || 'Zenvo用户'}</b>
            {type !== 'apple' && (
              <span>
                {icon && <img src={icon} alt="" />}
                {isPhone ? `绑定账号：${targetValue}` : name}
              </span>
            )}
          </div>
          {isPhone && <small>已有账号</small>}
        </section>
      </div>
    </AppPageFrame>
  );
}

function takeOverWarning(type: string, name: string, nickname: string): string {
  const { label } = socials[type] ?? unknown;
  const [what, way] = type === 'apple' ? ['此 Apple 账号', ' Apple '] : [`${label} ${name} `, label];
  return `将${what}绑定至当前账号后，原账号 ${nickname} 将无法使用${way}登录，请确认原账号已有其他登录方式，否则原账号将无法登录。`;
}
