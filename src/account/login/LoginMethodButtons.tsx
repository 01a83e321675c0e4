import { preferences } from '../../core/storage.ts';
import { useValue } from '../../ui/hooks.ts';
import { noSocialLogins, socialLoginAvailabilityProvider } from '../socialLogin.ts';
import styles from './LoginMethodButtons.module.css';
import { loginMethods, type LoginMethod, type SocialLoginMethod } from './loginMethods.ts';

/** The social logins whose apps are installed. */
function useSocialLogins(): readonly SocialLoginMethod[] {
  const installed = useValue(socialLoginAvailabilityProvider).value ?? noSocialLogins;
  return (['wechat', 'qq', 'douyin', 'apple'] as const).filter((method) => installed[`${method}Installed`]);
}

interface LoginMethodButtonsProps {
  readonly onPhone: () => unknown;
  readonly onSocial: (method: SocialLoginMethod) => unknown;
}

/** A button for each login method. The last one used is marked. */
export function LoginMethodButtons({ onPhone, onSocial }: LoginMethodButtonsProps) {
  const socialLogins = useSocialLogins();
  const lastMethod = preferences.getString('last_login_method');
  const button = (method: LoginMethod, onTap: () => unknown) => {
    const { label, icon, color, background } = loginMethods[method];
    const isLastUsed = method === lastMethod;
    return (
      <button
        key={method}
        className={styles.method}
        style={{ color, background }}
        aria-label={isLastUsed ? `上次使用的${label}` : label}
        onClick={onTap}
      >
        <img src={icon} alt="" />
        <span className={styles.label}>{label}</span>
        {isLastUsed && <span className={styles.badge}>上次使用</span>}
      </button>
    );
  };
  return (
    <div className={styles.methods}>
      {button('phone', onPhone)}
      {socialLogins.map((method) => button(method, () => onSocial(method)))}
    </div>
  );
}

interface ProviderLoginRowProps {
  /** The method that the user is registering with. */
  readonly except: LoginMethod | undefined;
  readonly onSocial: (method: SocialLoginMethod) => unknown;
}

/** Small buttons for the social logins, shown below a form. */
export function ProviderLoginRow({ except, onSocial }: ProviderLoginRowProps) {
  const methods = useSocialLogins().filter((method) => method !== except);
  if (methods.length === 0) return null;
  return (
    <section className={styles.providers}>
      <h2>第三方登录方式</h2>
      {methods.map((method) => (
        <button key={method} aria-label={loginMethods[method].label} onClick={() => onSocial(method)}>
          <img src={loginMethods[method].icon} alt="" />
        </button>
      ))}
    </section>
  );
}
