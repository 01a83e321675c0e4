import { device } from './host/device.ts';
import { AppLogger } from './log.ts';

let readingId: Promise<string> | undefined;

export const DeviceInfoService = {
  /** Sent to the service. `app/display.ts` keeps it up to date. */
  deviceType: 'android-phone' as 'android-phone' | 'android-pad',

  /** The system's id, for support. Empty if it can't be read. */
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

/** Calls the system only for changes. When one lock ends, another one may still hold. */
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

/** Tablets may rotate, phones stay upright. */
export const applyDeviceOrientationPolicy = (isTablet: boolean) => want({ isTablet });

/** For drawing pages that don't fit on a small screen in landscape. */
export const applyCompactPortraitLock = (isCompact: boolean) => want({ isPortraitLocked: isCompact });

export const lockLandscape = () => want({ isLandscapeLocked: true });

export const restoreOrientationAfterLandscapeLock = () => want({ isLandscapeLocked: false });
