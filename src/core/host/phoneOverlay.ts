import { app } from './channel.ts';

/** What the phone-binding page tells the host that has laid it over its own. Only one of them, once. */
export type PhoneOverlayMethods = {
  complete: (answer: { readonly bound: boolean }) => void;
  /** The person rather signs in to the account that has the number. */
  navigateToLogin: () => void;
};

export const phoneOverlayHost = app.channel<PhoneOverlayMethods>('zenva.art/bind_phone_overlay');
