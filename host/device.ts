import { version } from '../package.json';
import type { ClipboardMethods, DeviceMethods } from '../src/core/host/device.ts';
import { fileName, readFile } from '../src/core/files.ts';
import type { ChannelEnd } from '../src/core/host/channel.ts';
import { showClosedView } from './closedView.ts';
import { offerDownload } from './download.ts';
import { ownName } from './ownName.ts';

export function answerDevice(host: ChannelEnd): void {
  host.channel<object, DeviceMethods>('zenva.art/device').answer({
    getPackageInfo: () => ({ version, buildNumber: '1' }),
    getDeviceId: () => ownName('browser_device_id'),
    // A browser turns as the person holds it.
    setPreferredOrientations: () => undefined,
    closeApp: showClosedView,
    openFile: download,
    isBadgeSupported: () => 'setAppBadge' in navigator,
    updateBadge: (count) => navigator.setAppBadge(count),
  });
  host.channel<object, ClipboardMethods>('zenva.art/clipboard').answer({
    // Browsers don't count what is copied.
    getChangeCount: () => undefined,
    async getText() {
      // Only where the person has allowed it before: reading would make the browser ask. Firefox and Safari ask each
      // time, and know no such permission.
      const status = await navigator.permissions
        .query({ name: 'clipboard-read' as PermissionName })
        .catch(() => undefined);
      return status?.state === 'granted' ? navigator.clipboard.readText() : undefined;
    },
    setText: (text) => navigator.clipboard.writeText(text),
  });
}

/** A browser leaves it to the person to open a file. */
async function download(path: string): Promise<boolean> {
  const file = await readFile(path);
  if (!file) return false;
  await offerDownload(file, fileName(path));
  return true;
}
