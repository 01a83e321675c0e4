import { applyDeviceOrientationPolicy, DeviceInfoService } from '../core/host/device.ts';
import { currentLayout } from '../ui/theme.ts';

/** Has the service and the system know what kind of device this is, also when the window changes its size. */
export function followScreenSize(): void {
  const follow = () => {
    const { isExpanded } = currentLayout();
    DeviceInfoService.deviceType = isExpanded ? 'android-pad' : 'android-phone';
    applyDeviceOrientationPolicy(isExpanded);
  };
  addEventListener('resize', follow);
  follow();
}
