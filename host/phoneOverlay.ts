import type { PhoneOverlayMethods } from '../src/core/host/phoneOverlay.ts';
import { connectBrowserHost } from './browser.ts';

/** How the person has left the page: with a bound number, without one, or to sign in to another account. */
export type Ending = 'bound' | 'notBound' | 'login';

/** Puts the browser in the place of the host that has laid the phone-binding page over its own. */
export function connectPhoneOverlayHost(): void {
  const tell = (ending: Ending) => parent.postMessage(ending, location.origin);
  connectBrowserHost()
    .channel<object, PhoneOverlayMethods>('zenva.art/bind_phone_overlay')
    .answer({
      complete: ({ bound }) => tell(bound ? 'bound' : 'notBound'),
      navigateToLogin: () => tell('login'),
    });
}
