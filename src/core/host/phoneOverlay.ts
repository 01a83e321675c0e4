import { app } from './channel.ts';

/** The phone-binding page runs on top of the host's drawing page. At its end, it makes one of these calls. */
export type PhoneOverlayMethods = {
  complete: (answer: { readonly bound: boolean }) => void;
  /** The user prefers to sign in to the account that has the number. */
  navigateToLogin: () => void;
};

export const phoneOverlayHost = app.channel<PhoneOverlayMethods>('zenva.art/bind_phone_overlay');
