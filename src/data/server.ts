import { settings } from '../core/settings.ts';
import { container, valueProvider } from '../core/state.ts';
import { SpUtil } from '../core/storage.ts';

/* Which server the app talks to: that of the build, unless a developer has chosen another one. */

export type ServerEnvironment = 'production' | 'staging' | 'custom';

let chosenAddress = '';

/** The address of the API. Ask for it each time, since it can change. */
export function apiBaseUrl(): string {
  return chosenAddress || settings.apiBaseUrl;
}

/** For what shows the works and people of one server, and has to begin anew with those of the next. */
export const apiBaseUrlProvider = valueProvider('apiBaseUrlProvider', apiBaseUrl);

function talkTo(address: string): void {
  if (address === chosenAddress) return;
  chosenAddress = address;
  container.invalidate(apiBaseUrlProvider);
}

const storedAddress = () =>
  SpUtil.getBool('dev_server_config_enabled') ? SpUtil.getString('dev_custom_api_base_url') : '';

/** Takes over what was chosen before this start, or in another tab. */
export function applyStoredApiBaseUrl(): void {
  talkTo(storedAddress());
}

/** Another tab has gone to another server, where the stored session belongs. */
export function hasServerChanged(): boolean {
  return storedAddress() !== chosenAddress;
}

/** Talks to another server from now on, and after each start. Whoever is signed in must be signed out before. */
export function storeApiBaseUrl(address: string): void {
  SpUtil.set('dev_server_config_enabled', true);
  SpUtil.set('dev_custom_api_base_url', address);
  talkTo(address);
}

/** A developer has chosen another server than that of the build. */
export const isDeveloperApi = (): boolean => apiBaseUrl() !== settings.apiBaseUrl;

export function isProductionApi(): boolean {
  const url = URL.parse(apiBaseUrl());
  return url?.protocol === 'https:' && url.host === settings.productionApiHost;
}

function isValidApiAddress(text: string): boolean {
  return text === '' || ['http:', 'https:'].includes(URL.parse(text)?.protocol ?? '');
}

/** The address that a developer's choice stands for, or what is wrong with the one that was typed. */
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
