import { version } from '../package.json';
import type { ClipboardMethods, DeviceMethods } from '../src/core/device.ts';
import type { ChannelEnd } from '../src/core/host.ts';
import { showClosedView } from './closedView.ts';

export function answerDevice(host: ChannelEnd): void {
  host.channel<object, DeviceMethods>('zenva.art/device').answer({
    getPackageInfo: () => ({ version, buildNumber: '1' }),
    getDeviceId: () => navigator.userAgent,
    // A browser turns as the person holds it.
    setPreferredOrientations: () => undefined,
    closeApp: showClosedView,
    isBadgeSupported: () => 'setAppBadge' in navigator,
    updateBadge: (count) => navigator.setAppBadge(count),
  });
  // Browsers don't count what is copied.
  host.channel<object, ClipboardMethods>('zenva.art/clipboard').answer({ getChangeCount: () => undefined });
}
