/*
 * Unlocks the developer tools with a password. The typed text is hashed and compared with the hash
 * in the settings; a match switches the provider on and opens the server dialog. The mode lives in
 * memory, not in the preferences.
 */
import { useState } from 'react';
import { settings } from '../../core/settings.ts';
import { container, Controller, controllerProvider } from '../../core/state.ts';
import { showConfirmDialog } from '../../ui/dialogs.tsx';
import { showOverlayToast } from '../../ui/notices.tsx';
import { usePage } from '../../ui/PageStackView.tsx';
import { FormField } from '../../account/Form.tsx';
import { showServerConfigDialog } from './ServerConfigDialog.tsx';

class DeveloperModeController extends Controller<boolean> {
  override build(): boolean {
    return false;
  }

  enable(): void {
    this.state = true;
  }
}

/** Whether to show the developer tools. Off again after a restart. */
export const developerModeProvider = controllerProvider(
  'developerModeProvider',
  () => new DeveloperModeController(),
);

/** Asks for the developer password, then enables the developer mode. */
export async function askForDeveloperMode(): Promise<void> {
  // The dialog resolves just to whether it was confirmed, so the field hands its text out through
  // this variable.
  let password = '';
  const isGiven = await showConfirmDialog({
    title: '开发者调试模式',
    contentView: <PasswordField onChange={(text) => (password = text)} />,
    cancelButtonType: 'light',
  });
  if (!isGiven) return;
  // The digest is written in lowercase hex, so the configured hash has to be too.
  if ((await digestOf(password.trim())) !== settings.developerPasswordHash) {
    showOverlayToast('密码错误');
    return;
  }
  // Enabled before the server dialog opens, so the mode stays on even if that dialog is cancelled.
  container.controller(developerModeProvider).enable();
  await showServerConfigDialog();
}

function PasswordField({ onChange }: { readonly onChange: (text: string) => void }) {
  const page = usePage();
  const [text, setText] = useState('');
  const change = (next: string) => {
    setText(next);
    onChange(next);
  };
  return (
    <form
      onSubmit={(event) => {
        // Keeps the browser from submitting the form and reloading the page. Enter then confirms
        // the dialog with true.
        event.preventDefault();
        page.close(true);
      }}
    >
      <FormField
        label="请输入密码"
        type="password"
        autoComplete="off"
        value={text}
        onChange={change}
        accept={(given) => given}
      />
    </form>
  );
}

async function digestOf(text: string): Promise<string> {
  const digest = await crypto.subtle.digest('SHA-256', new TextEncoder().encode(text));
  // Pads each byte to two digits: 10 becomes '0a', not 'a'. The 32 bytes always give 64 digits.
  return Array.from(new Uint8Array(digest), (byte) => byte.toString(16).padStart(2, '0')).join('');
}
