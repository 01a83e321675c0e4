import styles from './consentSheet.module.css';

export interface SocialApp {
  readonly label: string;
  readonly mark: string;
  /** The name of the simulated account. */
  readonly account: string;
}

/** Like the real apps, the sheet closes after this time. */
const timeoutMs = 60_000;

/** Gives the browser's history time to catch up if the app has just closed a dialog. */
const historyDelayMs = 500;

/** Asks for consent like the social app would. */
export function askForConsent({ label, mark, account }: SocialApp): Promise<boolean> {
  const sheet = document.createElement('dialog');
  sheet.className = styles.sheet!;
  sheet.setAttribute('aria-label', `${label}授权`);
  sheet.innerHTML = `
    <header><img alt=""><span></span></header>
    <h2>Zenvo 申请使用</h2>
    <p>你的昵称和头像，用于登录 Zenvo</p>
    <div class="${styles.account}"><b></b><span></span><small>测试账号</small></div>
    <form method="dialog">
      <button value="no">拒绝</button>
      <button value="yes" autofocus>同意</button>
    </form>`;
  const put = (selector: string, text: string) => (sheet.querySelector(selector)!.textContent = text);
  sheet.querySelector('img')!.src = mark;
  put('header span', label);
  put(`.${styles.account} b`, account.slice(0, 1));
  put(`.${styles.account} span`, account);
  return new Promise((resolve) => {
    const close = () => sheet.close();
    const timer = setTimeout(close, timeoutMs);
    // Going back closes the sheet.
    const listening = setTimeout(() => addEventListener('popstate', close), historyDelayMs);
    sheet.addEventListener('close', () => {
      clearTimeout(timer);
      clearTimeout(listening);
      removeEventListener('popstate', close);
      sheet.remove();
      resolve(sheet.returnValue === 'yes');
    });
    document.body.append(sheet);
    sheet.showModal();
  });
}
