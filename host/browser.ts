import { app, ChannelEnd } from '../src/core/host.ts';

/** The host's end of the channels, in a browser. */
export const host = new ChannelEnd();

export function connectBrowserHost(): void {
  host.connect(app);
  app.connect(host);
}
