import { applyDeviceOrientationPolicy, DeviceInfoService } from '../core/device.ts';
import { currentLayout } from '../ui/theme.ts';

/** Tells the service and the system whether this is a phone or a tablet, also after the window is resized. */
export function followScreenSize(): void {
  const follow = () => {
    const { isExpanded } = currentLayout();
    DeviceInfoService.deviceType = isExpanded ? 'android-pad' : 'android-phone';
    applyDeviceOrientationPolicy(isExpanded);
  };
  addEventListener('resize', follow);
  follow();
}
