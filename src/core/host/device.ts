import { app } from './channel.ts';
import { AppLogger } from '../log.ts';

type Orientation = 'portraitUp' | 'portraitDown' | 'landscapeLeft' | 'landscapeRight';

/** What only the system below the app can tell or do. */
export type DeviceMethods = {
  getPackageInfo: () => { readonly version: string; readonly buildNumber: string };
  getDeviceId: () => string;
  setPreferredOrientations: (orientations: readonly Orientation[]) => void;
  closeApp: () => void;
  /** Hands a file of the app to whatever can open it, such as the installer. False where nothing can. */
  openFile: (path: string) => boolean | Promise<boolean>;
  isBadgeSupported: () => boolean;
  updateBadge: (count: number) => void | Promise<void>;
};

export const device = app.channel<DeviceMethods>('zenva.art/device');

export type ClipboardMethods = {
  /** Changes with whatever is copied, in any app; not every system keeps one. */
  getChangeCount: () => number | undefined;
  /** Nothing where the app may not read it. */
  getText: () => Promise<string | undefined>;
  setText: (text: string) => void | Promise<void>;
};

export const clipboard = app.channel<ClipboardMethods>('zenva.art/clipboard');

let readingId: Promise<string> | undefined;

export const DeviceInfoService = {
  /** What the service is told of the device; the display settings keep it up to date. */
  deviceType: 'android-phone' as 'android-phone' | 'android-pad',

  /** The system's identifier for support; empty where it can't be read. */
  deviceId(): Promise<string> {
    readingId ??= device.call('getDeviceId').catch((error: unknown) => {
      AppLogger.warning(`[DeviceInfoService][initDeviceId] 预获取平台设备标识失败: ${String(error)}`);
      return '';
    });
    return readingId;
  },
};

const orientations = {
  phone: ['portraitUp'],
  tablet: ['portraitUp', 'landscapeLeft', 'portraitDown', 'landscapeRight'],
  landscape: ['landscapeLeft', 'landscapeRight'],
} as const;

const wanted = { isTablet: false, isPortraitLocked: false, isLandscapeLocked: false };
let asked: keyof typeof orientations | undefined;

/** Asks the system only for what has changed; a lock goes on when another one ends. */
function want(change: Partial<typeof wanted>): void {
  Object.assign(wanted, change);
  const { isTablet, isPortraitLocked, isLandscapeLocked } = wanted;
  const next = isLandscapeLocked ? 'landscape' : isTablet && !isPortraitLocked ? 'tablet' : 'phone';
  if (next === asked) return;
  asked = next;
  device.call('setPreferredOrientations', orientations[next]).catch((error: unknown) => {
    AppLogger.warning(`[启动][main] 屏幕方向设置失败: ${String(error)}`);
  });
}

/** Tablets turn freely, phones stay upright. */
export const applyDeviceOrientationPolicy = (isTablet: boolean) => want({ isTablet });

/** For drawing pages that don't fit on a small screen lying on its side. */
export const applyCompactPortraitLock = (isCompact: boolean) => want({ isPortraitLocked: isCompact });

export const lockLandscape = () => want({ isLandscapeLocked: true });

export const restoreOrientationAfterLandscapeLock = () => want({ isLandscapeLocked: false });
