import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { page as screen } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import type { DeviceMethods } from '../../../core/host/device.ts';
import { readText } from '../../../core/files.ts';
import { app, ChannelEnd } from '../../../core/host/channel.ts';
import { pages } from '../../../core/navigation.ts';
import { sendRequest } from '../../../data/http.ts';
import { apiBaseUrl, storeApiBaseUrl } from '../../../data/server.ts';
import '../../../data/testService.ts';
import { AppScreen } from '../../../ui/AppScreen.tsx';
import '../../../ui/theme.css';
import { AppUpdateChecker } from './AppUpdateChecker.ts';
import { AppUpdateService, packageName } from './AppUpdateService.ts';

const button = (name: string) => screen.getByRole('button', { name });
const packageUrl = (name: string) => `${apiBaseUrl()}/api/v1/test/packages/${name}`;
const openFile = vi.fn<DeviceMethods['openFile']>();

async function release(version: string, minVersion: string, url: string): Promise<void> {
  const body = { version, minVersion, url };
  await sendRequest({ method: 'POST', path: '/api/v1/test/releases', body });
}

// With such an old version, the test's releases can be old too. Other tests' home pages would offer new ones.
beforeAll(() => {
  const host = new ChannelEnd();
  host.connect(app);
  app.connect(host);
  const getPackageInfo = () => ({ version: '0.0.1', buildNumber: '1' });
  host.channel<object, DeviceMethods>('zenva.art/device').answer({ getPackageInfo, openFile });
});
beforeEach(async () => {
  pages.push({ content: '页面' });
  await render(<AppScreen />);
});
afterEach(() => pages.closeAll());

test('a failed check is repeated; a new version is downloaded and passed to the installer', async () => {
  const service = apiBaseUrl();
  storeApiBaseUrl('http://localhost:1');
  await AppUpdateChecker.checkOnce();
  storeApiBaseUrl(service);
  await release('0.0.2', '', packageUrl('zenvo-0.0.2.apk'));

  const checked = AppUpdateChecker.checkOnce();
  openFile.mockReturnValueOnce(false);
  await button('去更新').click();
  await expect.element(screen.getByRole('alert')).toHaveTextContent('安装界面打开失败，请稍后重试');
  expect(openFile).toHaveBeenCalledWith('/temporary/zenvo-0.0.2.apk');
  await expect(readText('/temporary/zenvo-0.0.2.apk')).resolves.toBe('the package');
  await button('取消').click();
  await checked;
  await AppUpdateChecker.checkOnce();
  expect(pages.entries).toHaveLength(1);
});

test('a forced update can’t be closed, and shows why it failed', async () => {
  await release('0.0.3', '0.0.3', 'ftp://files.example/zenvo.apk');
  const { showAppUpdateDialog } = await import('./AppUpdateDialog.tsx');
  void showAppUpdateDialog(await AppUpdateService.checkForUpdate());
  await button('去更新').click();
  await expect.element(screen.getByRole('alert')).toHaveTextContent('更新链接异常，请稍后重试');
  pages.back();
  await expect.element(button('重新下载')).toBeVisible();
  expect(button('取消').elements()).toHaveLength(0);
  // This happens when another tab signs out.
  pages.replaceAll({ content: '登录' }, '');
  await expect.element(screen.getByText('登录')).toBeInTheDocument();
  await expect.element(button('重新下载')).toBeVisible();
});

test('cancelling a download doesn’t affect the next one', async () => {
  const ignore = () => undefined;
  const first = AppUpdateService.downloadApk(packageUrl('first.apk?delay=300'), ignore);
  AppUpdateService.cancelDownload();
  const second = AppUpdateService.downloadApk(packageUrl('second.apk?delay=300'), ignore);
  await expect(first).resolves.toBeUndefined();
  AppUpdateService.cancelDownload();
  await expect(second).resolves.toBeUndefined();
});

test.each([
  ['https://a.example/files/zenvo-1.2.apk?token=x', 'zenvo-1.2.apk'],
  ['https://a.example/%2E%2E%2Fdocuments%2Fcanvas.json', 'zenva_update.apk'],
  ['https://a.example/', 'zenva_update.apk'],
  ['https://a.example/%E6%9B%B4%E6%96%B0', 'zenva_update.apk'],
])('the package at %s is stored as %s', (url, name) => {
  expect(packageName(url)).toBe(name);
});
