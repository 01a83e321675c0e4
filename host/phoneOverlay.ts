import type { PhoneOverlayMethods } from '../src/core/phoneOverlay.ts';
import { connectBrowserHost } from './browser.ts';
import styles from './phoneOverlay.module.css';

/** How the person has left the page: with a bound number, without one, or to sign in to another account. */
type Ending = 'bound' | 'notBound' | 'login';

/** Time for the dialog to leave, and for the notice that the number is bound. */
const exitTimes: Readonly<Record<Ending, number>> = { bound: 2300, notBound: 300, login: 300 };

/** Puts the browser in the place of the host that has opened the phone-binding page. */
export function connectPhoneOverlayHost(): void {
  const tell = (ending: Ending) => parent.postMessage(ending, location.origin);
  connectBrowserHost()
    .channel<object, PhoneOverlayMethods>('zenva.art/bind_phone_overlay')
    .answer({
      complete: ({ bound }) => tell(bound ? 'bound' : 'notBound'),
      navigateToLogin: () => tell('login'),
    });
}

/** Lays the app's phone-binding page over this one until the person is done with it. */
export function showPhoneOverlay(): Promise<Ending> {
  const frame = document.createElement('iframe');
  frame.className = styles.overlay!;
  frame.title = '绑定手机号';
  frame.src = '/bind-phone.html';
  return new Promise((resolve) => {
    const end = (ending: Ending) => {
      removeEventListener('message', hear);
      resolve(ending);
      frame.inert = true;
      setTimeout(() => frame.remove(), exitTimes[ending]);
    };
    const hear = ({ source, data }: MessageEvent<Ending>) => {
      if (source === frame.contentWindow) end(data);
    };
    addEventListener('message', hear);
    // Offline there is a page of the browser's own, which would lie here for ever.
    frame.addEventListener('load', () => {
      if (!frame.contentDocument?.querySelector('#root')) end('notBound');
    });
    document.body.append(frame);
  });
}
