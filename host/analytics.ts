import type { AnalyticsMethods, CrashReportMethods } from '../src/core/host/analytics.ts';
import type { ChannelEnd } from '../src/core/host/channel.ts';

const confirm = () => true;
const ignore = () => undefined;

/** A browser has no analytics SDK, so this confirms everything and does nothing. */
export function answerAnalytics(host: ChannelEnd): void {
  host.channel<object, AnalyticsMethods>('art.zenva.canvas/umeng_analytics').answer({
    initialize: confirm,
    trackEvent: confirm,
    beginPage: confirm,
    endPage: confirm,
    setUserId: confirm,
    clearUserId: confirm,
  });
  host
    .channel<object, CrashReportMethods>('art.zenva.canvas/umeng_apm')
    .answer({ start: ignore, reportError: ignore });
}
