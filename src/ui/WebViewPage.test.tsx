import { expect, inject, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { PageStack } from '../core/pageStack.ts';
import { settings } from '../core/settings.ts';
import { PageStackView } from './PageStackView.tsx';
import { AppWebViewNavigationCoordinator, AppWebViewPage } from './WebViewPage.tsx';

const ownUrl = inject('serviceUrl');
Object.assign(settings, { webPagesUrl: ownUrl });
const ownHost = new URL(ownUrl).hostname;

test.each([
  ['https://elsewhere.example/a?b=c', 'standard', true],
  ['http://elsewhere.example/', 'standard', true],
  ['javascript:alert(1)', 'standard', false],
  [' JavaScript:alert(1)', 'standard', false],
  ['data:text/html,<script>alert(1)</script>', 'standard', false],
  ['blob:https://elsewhere.example/1', 'standard', false],
  ['/announce/privacy_policy.html', 'standard', false],
  [`${ownUrl}/announce/privacy_policy.html`, 'pushNotification', true],
  [`https://pages.${ownHost}/`, 'pushNotification', true],
  [`https://pages.${ownHost}:8443/`, 'pushNotification', false],
  [`https://someone@${ownHost}/`, 'pushNotification', false],
  [`https://not${ownHost}/`, 'pushNotification', false],
  ['https://elsewhere.example/', 'pushNotification', false],
] as const)('%s, opened under the policy "%s", is loaded: %s', (address, policy, isLoaded) => {
  const view = { load: vi.fn(), canGoBack: async () => false, goBack: async () => undefined };
  new AppWebViewNavigationCoordinator(view, '测试', policy).open(address);
  expect(view.load).toHaveBeenCalledTimes(isLoaded ? 1 : 0);
});

async function openPage(url: string): Promise<PageStack> {
  const stack = new PageStack();
  stack.push({ content: '首页' });
  stack.push({ content: <AppWebViewPage title="网页" url={url} />, motion: { kind: 'none', in: 0, out: 0 } });
  await render(<PageStackView stack={stack} />);
  return stack;
}

test('the service’s own pages open in a frame that the keyboard scrolls, and that can’t access the app', async () => {
  await openPage(`${ownUrl}/announce/user_agreement.html`);
  await expect.element(page.getByTitle('网页')).toHaveFocus();
  expect((page.getByTitle('网页').element() as HTMLIFrameElement).contentDocument).toBeNull();
});

test('other sites open in a new tab without access to ours, after a tap if the browser requires one', async () => {
  const open = vi.spyOn(globalThis, 'open').mockReturnValue(null);
  const stack = await openPage('https://elsewhere.example/');
  await expect.element(page.getByText('即将离开 Zenvo，前往 elsewhere.example')).toBeVisible();
  const tab = { opener: globalThis };
  open.mockReturnValue(tab as never);
  await page.getByRole('button', { name: '继续访问' }).click();
  expect(open).toHaveBeenLastCalledWith('https://elsewhere.example/', '_blank');
  expect(tab.opener).toBeNull();
  expect(stack.entries).toHaveLength(1);
});
