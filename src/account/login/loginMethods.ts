import appleIcon from '../../assets/provider-apple.svg';
import douyinIcon from '../../assets/provider-douyin.svg';
import phoneIcon from '../../assets/provider-phone.svg';
import qqIcon from '../../assets/provider-qq.svg';
import wechatIcon from '../../assets/provider-wechat.svg';

interface LoginMethodInfo {
  readonly label: string;
  readonly icon: string;
  readonly color: string;
  readonly background: string;
  /** The analytics event. */
  readonly event: string;
}

export const loginMethods = {
  phone: {
    label: '手机登录',
    icon: phoneIcon,
    color: 'var(--on-accent)',
    background: '#85c1fe',
    event: 'login_sms',
  },
  wechat: {
    label: '微信登录',
    icon: wechatIcon,
    color: '#28c445',
    background: '#ffffff',
    event: 'login_wechat',
  },
  qq: { label: 'QQ登录', icon: qqIcon, color: '#1eabf2', background: '#ffffff', event: 'login_qq' },
  douyin: {
    label: '抖音登录',
    icon: douyinIcon,
    color: '#333333',
    background: '#ffffff',
    event: 'login_douyin',
  },
  apple: {
    label: 'Apple登录',
    icon: appleIcon,
    color: '#ffffff',
    background: '#595959',
    event: 'login_apple',
  },
} satisfies Record<string, LoginMethodInfo>;

export type LoginMethod = keyof typeof loginMethods;
export type SocialLoginMethod = Exclude<LoginMethod, 'phone'>;
