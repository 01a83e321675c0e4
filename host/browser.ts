import { app, ChannelEnd } from '../src/core/host.ts';
import { answerAnalytics } from './analytics.ts';
import { answerAppLinks } from './appLinks.ts';
import { answerDevice } from './device.ts';
import { answerDrawing } from './drawing.ts';
import { answerSocialLogins } from './socialLogins.ts';

/** Puts the browser in the place of a mobile host. A channel without an answer here fails at once. */
export function connectBrowserHost(): ChannelEnd {
  const host = new ChannelEnd();
  host.connect(app);
  app.connect(host);
  answerAnalytics(host);
  answerAppLinks(host);
  answerDevice(host);
  answerDrawing(host);
  answerSocialLogins(host);
  return host;
}
