import { app, ChannelEnd } from '../src/core/host/channel.ts';
import { answerAnalytics } from './analytics.ts';
import { answerAppLinks } from './appLinks.ts';
import { answerDevice } from './device.ts';
import { answerDrawing, type LoadTools } from './drawing.ts';
import { answerFilePicker } from './filePicker.ts';
import { answerGallery } from './gallery.ts';
import { answerIncomingFiles } from './incomingFiles.ts';
import { answerPush } from './push.ts';
import { answerSharing } from './sharing.ts';
import { answerSocialLogins } from './socialLogins.ts';
import { answerTimelapse } from './timelapse.ts';

/** Lets the browser act as the mobile host. `loadTools` is called when the drawing page opens. */
export function connectBrowserHost(loadTools: LoadTools = async () => []): ChannelEnd {
  const host = new ChannelEnd();
  host.connect(app);
  app.connect(host);
  answerAnalytics(host);
  answerAppLinks(host);
  answerDevice(host);
  answerDrawing(host, loadTools);
  answerFilePicker(host);
  answerGallery(host);
  answerIncomingFiles(host);
  answerPush(host);
  answerSharing(host);
  answerSocialLogins(host);
  answerTimelapse(host);
  return host;
}
