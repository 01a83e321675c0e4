/** What the service is told of the device; the display settings keep the class up to date. */
export const DeviceInfoService = {
  deviceType: 'android-phone' as 'android-phone' | 'android-pad',
};
