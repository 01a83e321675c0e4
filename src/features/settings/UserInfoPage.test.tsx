/*
 * Runs the profile page in a browser against the test service, with a newly signed-in user. One
 * test takes refused values through to a successful save, the other leaves with unsaved changes.
 * Both look at the fields on screen and at the user held by the auth controller, so they notice a
 * value that is shown but not saved, or the reverse.
 */
import { beforeEach, expect, test } from 'vitest';
import { page as screen } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { connectBrowserHost } from '../../../host/browser.ts';
import { TestDevice } from '../../../scripts/testDevice.ts';
import { signInByPhone } from '../../account/testPerson.ts';
import { authControllerProvider } from '../../account/session/authController.ts';
import { pages } from '../../core/navigation.ts';
import { container } from '../../core/state.ts';
import { apiBaseUrl } from '../../data/server.ts';
import '../../data/testService.ts';
import { AppScreen } from '../../ui/AppScreen.tsx';
import { pauseBetweenTaps } from '../../ui/testTouch.ts';
import '../../ui/theme.css';
import { UserInfoPage } from './UserInfoPage.tsx';

const field = (name: string) => screen.getByRole('textbox', { name });
/**
 * Exact, so that a short name doesn't also match a longer one that contains it.
 */
const button = (name: string) => screen.getByRole('button', { name, exact: true });
const ownUser = () => container.read(authControllerProvider).value!.user!;

beforeEach(async () => {
  connectBrowserHost();
  await signInByPhone();
  // The page below the profile page. Seeing 'home' later proves that the profile page has closed.
  pages.replaceAll({ content: 'home' }, '');
  void pages.push({ content: <UserInfoPage /> });
  await render(<AppScreen />);
});

test('refused values stay in their fields to be corrected; the Zenvo number can be changed only once', async () => {
  // The remainder has at most 8 digits, so 'taken_' plus 8 makes 14 characters, within the field's
  // limit of 15.
  const taken = `taken_${Date.now() % 1e8}`;
  const other = new TestDevice(apiBaseUrl());
  await other.signIn();
  // A second account takes the number first, so that the service itself refuses it later.
  await other.call('/users/profile', { zenvaId: taken });
  const before = ownUser();

  await field('昵称').fill('青');
  await button('保存').click();
  await expect.element(screen.getByText('昵称字符输入数不足')).toBeVisible();
  await field('昵称').fill('青石板');
  // Six lines are one too many. The whole change is refused, not just the last line, so the field
  // stays empty.
  await field('简介').fill('1\n2\n3\n4\n5\n6');
  await expect.element(field('简介')).toHaveValue('');
  await field('Zenvo号').fill(taken);
  await pauseBetweenTaps();
  await button('保存').click();
  await expect.element(screen.getByText('该Zenvo号已被使用')).toBeVisible();
  // The nickname was valid, but the refused number must keep it from being saved as well.
  expect(ownUser()).toEqual(before);

  const own = `own_${Date.now() % 1e8}`;
  await field('Zenvo号').fill(own);
  await pauseBetweenTaps();
  await button('保存').click();
  await expect.element(screen.getByText('home')).toBeVisible();
  await expect.poll(ownUser).toMatchObject({ nickname: '青石板', zenvaId: own, isZenvaIdModified: true });
});

test('leaving with unsaved changes asks first', async () => {
  await field('简介').fill('只画水彩');
  await button('返回').click();
  await button('继续编辑').click();
  await expect.element(field('简介')).toHaveValue('只画水彩');
  // The dialog has to be gone before the back button is pressed again.
  await expect.poll(() => button('继续编辑').elements().length).toBe(0);
  await button('返回').click();
  await button('放弃修改').click();
  await expect.element(screen.getByText('home')).toBeVisible();
  expect(ownUser().bio).toBe('');
});
