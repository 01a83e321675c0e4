import { settings } from '../../core/settings.ts';
import { apiBaseUrl, isProductionApi } from '../../data/server.ts';

/** The environment under which devices are registered. */
export function currentPushEnvironment(): 'production' | 'staging' | 'development' {
  if (isProductionApi()) return 'production';
  const { protocol, host } = new URL(apiBaseUrl());
  const isStaging = protocol === 'https:' && host === new URL(settings.stagingApiBaseUrl).host;
  return isStaging ? 'staging' : 'development';
}
