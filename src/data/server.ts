import { settings } from '../core/settings.ts';
import { container, valueProvider } from '../core/state.ts';
import { preferences } from '../core/storage.ts';

/* Which server the app talks to: the build's own, unless a developer has chosen another. */

export type ServerEnvironment = 'production' | 'staging' | 'custom';

let chosenAddress = '';

/** Can change at any time, so don't store it. */
export function apiBaseUrl(): string {
  return chosenAddress || settings.apiBaseUrl;
}

/** Watch it where you keep data from the service, to start over when the server changes. */
export const apiBaseUrlProvider = valueProvider('apiBaseUrlProvider', apiBaseUrl);

function switchTo(address: string): void {
  if (address === chosenAddress) return;
  chosenAddress = address;
  container.invalidate(apiBaseUrlProvider);
}

const storedAddress = () =>
  preferences.getBool('dev_server_config_enabled') ? preferences.getString('dev_custom_api_base_url') : '';

/** Applies what was chosen before this start or in another tab. */
export function applyStoredApiBaseUrl(): void {
  switchTo(storedAddress());
}

/** Whether another tab has switched servers. The stored session belongs to the new one. */
export function hasServerChanged(): boolean {
  return storedAddress() !== chosenAddress;
}

/** Switches to another server, also for later starts. Sign out first. */
export function storeApiBaseUrl(address: string): void {
  preferences.set('dev_server_config_enabled', true);
  preferences.set('dev_custom_api_base_url', address);
  switchTo(address);
}

export const isDeveloperApi = (): boolean => apiBaseUrl() !== settings.apiBaseUrl;

export function isProductionApi(): boolean {
  const url = URL.parse(apiBaseUrl());
  return url?.protocol === 'https:' && url.host === settings.productionApiHost;
}

function isValidApiAddress(text: string): boolean {
  return text === '' || ['http:', 'https:'].includes(URL.parse(text)?.protocol ?? '');
}

/** The URL of the chosen server, or what is wrong with the one that was typed. */
export function addressOf(
  environment: ServerEnvironment,
  typed: string,
): { readonly address: string } | { readonly error: string } {
  if (environment === 'production') return { address: settings.apiBaseUrl };
  if (environment === 'staging') return { address: settings.stagingApiBaseUrl };
  const text = typed.trim();
  if (text === '') return { error: '启用自定义服务器时，API 地址不能为空' };
  if (!isValidApiAddress(text)) return { error: '请输入有效的 URL（以 http:// 或 https:// 开头）' };
  return { address: text.replace(/\/$/, '') };
}
