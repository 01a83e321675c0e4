import { beforeEach, expect, test } from 'vitest';
import { page as screen } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { connectNavigation, currentLocation, goHome, pages, RouterStartupGate } from '../core/navigation.ts';
import { container } from '../core/state.ts';
import { authControllerProvider } from '../account/session/authController.ts';
import { AppScreen } from '../ui/AppScreen.tsx';
import '../ui/theme.css';
import { mayOpen, pageOf } from './routes.tsx';

const button = (name: string) => screen.getByRole('button', { name, exact: true });

beforeEach(async () => {
  connectNavigation({ router: pageOf, mayOpen });
  RouterStartupGate.markReady();
  await container.ready(authControllerProvider);
  goHome();
  await render(<AppScreen />);
});

test('guests see the login inside the tabs, and as a page of its own everywhere else', async () => {
  await button('我的').click();
  await expect.element(button('我的')).toHaveAttribute('aria-current', 'page');
  await expect.element(screen.getByRole('main', { name: '登录' })).toBeVisible();
  await button('发布').click();
  await expect.element(screen.getByText('登录后可发布作品')).toBeVisible();
  expect(pages.entries).toHaveLength(1);

  // Back goes through the login's steps before it leaves the app.
  await button('手机登录').click();
  await expect.element(screen.getByLabelText('请输入手机号')).toBeVisible();
  expect(pages.back()).toBe(true);
  await expect.element(button('手机登录')).toBeVisible();

  // Pages inside the shell close when the tab changes.
  const inside = pages.top!.inner!.push({ content: <button>里面</button> });
  await button('里面').click();
  await button('首页').click();
  await expect(inside.result).resolves.toBeUndefined();
  await expect.element(button('首页')).toHaveAttribute('aria-current', 'page');
  await button('发布').click();
  await expect.poll(currentLocation).toBe('/login');
  pages.back();
  await button('登录发现更多惊喜创作，去登录').click();
  await expect.poll(currentLocation).toBe('/login');
});

test('nothing visible covers the whole page: in Chromium that would disable pull to refresh', async () => {
  await expect.element(button('首页')).toBeVisible();
  const feed = document.elementFromPoint(innerWidth / 2, innerHeight / 2)!;
  const covers = (element: Element) => {
    const { left, top, width, height } = element.getBoundingClientRect();
    const isAbove = feed.compareDocumentPosition(element) === Node.DOCUMENT_POSITION_FOLLOWING;
    return isAbove && left === 0 && top === 0 && width === innerWidth && height === innerHeight;
  };
  const above = [...document.querySelectorAll('body *')].filter(covers);
  expect(above.filter((element) => element.checkVisibility({ visibilityProperty: true }))).toEqual([]);
});
