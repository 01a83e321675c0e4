create index push_devices_by_name on push_devices (details ->> 'providerDeviceId');
