import styles from './consentSheet.module.css';

export interface SocialApp {
  readonly label: string;
  readonly mark: string;
  /** The name of its account on this device. */
  readonly account: string;
}

/** The apps don't wait longer for an answer. */
const patience = 60_000;

/** Time for the browser's history to follow a dialog that the app has closed just before. */
const historyDelay = 500;

/** Asks as the social app would, and answers whether the person agrees. */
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
    const timer = setTimeout(close, patience);
    // The way back leads out of the social app.
    const listening = setTimeout(() => addEventListener('popstate', close), historyDelay);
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
