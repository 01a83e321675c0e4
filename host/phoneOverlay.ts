import type { PhoneOverlayMethods } from '../src/core/host/phoneOverlay.ts';
import { connectBrowserHost } from './browser.ts';

/** `login`: the user wants to sign in to another account. */
export type Ending = 'bound' | 'notBound' | 'login';

/** Lets the browser act as the host that shows the phone-binding page on top of its own. */
export function connectPhoneOverlayHost(): void {
  const tell = (ending: Ending) => parent.postMessage(ending, location.origin);
  connectBrowserHost()
    .channel<object, PhoneOverlayMethods>('zenva.art/bind_phone_overlay')
    .answer({
      complete: ({ bound }) => tell(bound ? 'bound' : 'notBound'),
      navigateToLogin: () => tell('login'),
    });
}
