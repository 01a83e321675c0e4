/*
 * Shows the server address in use and lets it be switched between production, staging and a typed
 * address. The choice and the text start from the stored preferences, and picking another
 * environment refills the text. Saving validates the address, ends the session, stores the new
 * address, tells the other tabs and goes to the login page, in that order. Cancelling stores
 * nothing.
 */
import { useState } from 'react';
import { MdClose, MdDns } from 'react-icons/md';
import { goToLocation } from '../../core/navigation.ts';
import { settings } from '../../core/settings.ts';
import { preferences } from '../../core/storage.ts';
import { addressOf, apiBaseUrl, storeApiBaseUrl, type ServerEnvironment } from '../../data/server.ts';
import { AppButton } from '../../ui/AppButton.tsx';
import { showDialog } from '../../ui/dialogs.tsx';
import { hideLoading, showLoading } from '../../ui/loading.tsx';
import { usePage } from '../../ui/PageStackView.tsx';
import { FormField } from '../../account/Form.tsx';
import { endSession } from '../../account/session/endSession.ts';
import { otherTabs } from '../../account/session/storedSession.ts';
import styles from './ServerConfigDialog.module.css';

const environments: readonly (readonly [ServerEnvironment, title: string, note: string])[] = [
  ['production', '正式环境', settings.apiBaseUrl],
  ['staging', 'Staging 测试环境', settings.stagingApiBaseUrl],
  ['custom', '自定义开发环境', '手动输入 API 服务地址进行连接'],
];

const storedAddress = () => preferences.getString('dev_custom_api_base_url');

/** Lets developers choose the server. */
export function showServerConfigDialog(): Promise<unknown> {
  // Not dismissible, so the dialog is left through its own buttons or by a successful save.
  return showDialog(<ServerConfigDialog />, { isDismissible: false });
}

function ServerConfigDialog() {
  const page = usePage();
  // The function itself is passed, so the preferences are read for the first render only. The text
  // below starts from the address of that environment.
  const [environment, setEnvironment] = useState(chosenEnvironment);
  const [text, setText] = useState(() => presetAddress(environment));
  const [error, setError] = useState('');
  // An error belongs to the text that was checked, so it goes as soon as the text changes. Picking
  // another environment comes through here too.
  const changeText = (next: string) => {
    setText(next);
    setError('');
  };
  const save = async () => {
    const choice = addressOf(environment, text);
    // A refused address stops here: the message appears under the field, the user stays signed in
    // and nothing is stored.
    if ('error' in choice) return setError(choice.error);
    showLoading();
    try {
      // Sign out first, while requests still go to the old server.
      await endSession('logout');
      // Stored before the other tabs are told and before the login page opens, so that whatever
      // reads the address after these steps finds the new one.
      storeApiBaseUrl(choice.address);
      otherTabs.postMessage('server');
      page.close();
      goToLocation('/login');
    } finally {
      // Also runs when endSession throws. The address is then still the old one and the dialog
      // stays open.
      hideLoading();
    }
  };
  return (
    <section className={styles.dialog} aria-label="服务器配置">
      <header>
        <MdDns />
        <h2>服务器配置</h2>
        <span className={styles.badge}>
          {preferences.getBool('dev_server_config_enabled') ? '自定义' : '默认'}
        </span>
        <button aria-label="关闭" onClick={() => page.close()}>
          <MdClose />
        </button>
      </header>
      <div className={styles.body}>
        <h3>当前生效地址</h3>
        <p className={styles.current}>{apiBaseUrl()}</p>
        <h3>选择服务器环境</h3>
        {environments.map(([name, title, note]) => (
          <label key={name} className={styles.option}>
            <span>
              <b>{title}</b>
              {note}
            </span>
            <input
              type="radio"
              name="environment"
              aria-label={title}
              checked={environment === name}
              onChange={() => {
                setEnvironment(name);
                changeText(presetAddress(name));
              }}
            />
          </label>
        ))}
        <h3>API 地址</h3>
        <FormField
          label={settings.apiBaseUrl}
          inputMode="url"
          autoComplete="off"
          autoCapitalize="off"
          disabled={environment !== 'custom'}
          value={text}
          onChange={changeText}
          accept={(given) => given}
        />
        {error && (
          <p className={styles.error} role="alert">
            {error}
          </p>
        )}
        <p className={styles.example}>示例: http://192.168.1.10:3000 或 https://api.example.com</p>
      </div>
      <footer>
        <AppButton type="outline" height={42} cornerRadius={10} fontSize={14} onTap={() => page.close()}>
          取消
        </AppButton>
        <AppButton height={42} cornerRadius={10} fontSize={14} onTap={save}>
          保存并重启
        </AppButton>
      </footer>
    </section>
  );
}

/**
 * Works out the environment from the stored address, since that is what the preferences hold here.
 * With the flag off it is production, whatever address is stored. With the flag on, the production
 * and staging addresses give their own environments and anything else counts as custom.
 */
function chosenEnvironment(): ServerEnvironment {
  const address = storedAddress();
  if (!preferences.getBool('dev_server_config_enabled') || address === settings.apiBaseUrl)
    return 'production';
  return address === settings.stagingApiBaseUrl ? 'staging' : 'custom';
}

/**
 * The text to show when an environment is picked. For custom it is the stored address, or the
 * developer default if that is missing or empty.
 */
function presetAddress(environment: ServerEnvironment): string {
  if (environment === 'production') return settings.apiBaseUrl;
  if (environment === 'staging') return settings.stagingApiBaseUrl;
  return storedAddress() || settings.developerApiBaseUrl;
}
