import { createRoot } from 'react-dom/client';
import { followStack } from '../core/history.ts';
import { AppLogger } from '../core/log.ts';
import { connectNavigation, pages, RouterStartupGate, type Opening } from '../core/navigation.ts';
import type { Page } from '../core/pageStack.ts';
import { phoneOverlayHost } from '../core/host/phoneOverlay.ts';
import { container } from '../core/state.ts';
import { applyStoredApiBaseUrl } from '../data/server.ts';
import { requirePhoneBinding } from '../account/phone/requirePhoneBinding.ts';
import { authControllerProvider } from '../account/session/authController.ts';
import { connectAccount } from '../account/session/endSession.ts';
import { AppScreen } from '../ui/AppScreen.tsx';
import { mayOpen, pageOf } from './routes.tsx';

/** Transparent, so that the host's page stays visible. */
const clearPage: Page = { content: null, isOpaque: false };

/**
 * The app's second entry. The host shows it on top of its drawing page when something needs a bound phone number. It
 * shares the session with the app, like another tab.
 */
export function bindPhoneOverlayMain(): void {
  applyStoredApiBaseUrl();
  connectNavigation({ router: overlayPageOf, mayOpen });
  connectAccount();
  RouterStartupGate.markReady();
  pages.push(clearPage);
  followStack(pages);
  createRoot(document.querySelector('#root')!).render(<AppScreen />);
  // The host needs an answer even if it closes this page early.
  addEventListener('pagehide', () => void complete(false));
  void openBindingDialog();
}

async function openBindingDialog(): Promise<void> {
  const place = '[原生画布手机号绑定弹层][_openBindingDialog]';
  try {
    AppLogger.init();
    const { user } = await container.ready(authControllerProvider);
    if (!user) AppLogger.warning(`${place} 未恢复登录用户，关闭弹层并拒绝重试`);
    await complete(user !== undefined && (await requirePhoneBinding()));
  } catch (error) {
    AppLogger.error(`${place} 初始化或绑定失败`, error);
    await complete(false);
  }
}

/** The home page and the login belong to the app itself, so opening one of them closes this overlay. */
function overlayPageOf(location: string, opening?: Opening): Page {
  if (location === '/login') void reply(() => phoneOverlayHost.call('navigateToLogin'));
  else if (location === '/') void complete(false);
  else return pageOf(location, opening);
  return clearPage;
}

const complete = (bound: boolean) => reply(() => phoneOverlayHost.call('complete', { bound }));

let hasReplied = false;

/** Only the first reply counts. */
async function reply(call: () => Promise<void>): Promise<void> {
  if (hasReplied) return;
  hasReplied = true;
  await call();
}
